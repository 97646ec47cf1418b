// How far a fill's price moves against the trader.
#pragma once

#include <cmath>
#include <optional>
#include <variant>

#include "base/records.h"
#include "market/candle.h"
#include "wallet/order_kind.h"

namespace torvex {

// Forced exits slip by their multiplier, 1.5 unless given; a limit order never slips.
inline double slippage_factor(OrderKind kind, std::optional<double> stop_multiplier) {
    if (kind == OrderKind::market) return 1.0;
    return kind == OrderKind::limit ? 0.0 : std::max(0.0, stop_multiplier.value_or(1.5));
}

// Each model gives the slip as a share of the price.
struct NoSlippage {
    static constexpr const char* tag = "none";
    double slip(double, OrderKind, const Candle&) const { return 0.0; }
};

struct FixedBpsSlippage {
    double bps;
    std::optional<double> stop_multiplier;

    static constexpr const char* tag = "bps";
    static constexpr auto fields() {
        return std::tuple{state("bps", &FixedBpsSlippage::bps),
                          state("stop_multiplier", &FixedBpsSlippage::stop_multiplier)};
    }
    double slip(double, OrderKind kind, const Candle&) const {
        return std::fabs(bps) * 0.0001 * slippage_factor(kind, stop_multiplier);
    }
};

// Grows with the part of the bar's volume that the order takes.
struct VolumeParticipationSlippage {
    double coefficient;
    std::optional<double> exponent;  // 0.5 unless given
    std::optional<double> stop_multiplier;

    static constexpr const char* tag = "volume_participation";
    static constexpr auto fields() {
        return std::tuple{state("coefficient", &VolumeParticipationSlippage::coefficient),
                          state("exponent", &VolumeParticipationSlippage::exponent),
                          state("stop_multiplier", &VolumeParticipationSlippage::stop_multiplier)};
    }
    double slip(double units, OrderKind kind, const Candle& bar) const {
        if (bar.volume <= 0.0) return 0.0;
        const double participation = std::max(0.0, std::fabs(units) / bar.volume);
        const double impact = std::pow(participation, exponent.value_or(0.5)) * coefficient *
                              slippage_factor(kind, stop_multiplier);
        return std::isfinite(impact) ? std::max(0.0, impact) : 0.0;  // it never pays to trade
    }
};

struct SlippageModel : std::variant<NoSlippage, FixedBpsSlippage, VolumeParticipationSlippage> {
    using variant::variant;

    // The price at which the units trade, given the quoted one.
    double adjust(double price, double units, Side side, OrderKind kind, const Candle& bar) const {
        const double slip = std::fabs(price) *
                            std::visit([&](const auto& model) { return model.slip(units, kind, bar); }, *this);
        return side == Side::buy ? price + slip : price - slip;
    }
};

}  // namespace torvex
