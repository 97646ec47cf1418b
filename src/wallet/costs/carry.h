// What it costs to hold a position over a bar, in the quote currency; negative where holding it earns.
#pragma once

#include <cmath>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/records.h"

namespace torvex {

struct CarryInputs {
    std::optional<double> year_fraction;  // the time since the previous bar, where it is known
    std::optional<double> rate;           // this bar's sample of the model's column
    double units;                         // signed
    double price;
};

struct NoCarry {
    static constexpr const char* tag = "none";
    double carry(const CarryInputs&) const { return 0.0; }
};

// The funding rate of a perpetual swap, sampled from the data: where it is positive, longs pay shorts.
struct FundingRate {
    std::optional<std::string> column;  // funding_rate unless given

    static constexpr const char* tag = "funding";
    static constexpr auto fields() { return std::tuple{state("column", &FundingRate::column)}; }
    double carry(const CarryInputs& held) const {
        return held.rate ? held.units * held.price * *held.rate : 0.0;
    }
};

// Yearly rates on the position's value. A side without a rate of its own takes `rate`; neither side ever earns.
struct AnnualRate {
    std::optional<double> rate, long_rate, short_rate;

    static constexpr const char* tag = "annual";
    static constexpr auto fields() {
        return std::tuple{state("rate", &AnnualRate::rate), state("long", &AnnualRate::long_rate),
                          state("short", &AnnualRate::short_rate)};
    }
    double carry(const CarryInputs& held) const {
        const std::optional<double> own = held.units < 0.0 ? short_rate : long_rate;
        const double charged = std::max(0.0, own ? *own : rate.value_or(0.0));
        return held.year_fraction ? std::fabs(held.units) * held.price * charged * *held.year_fraction : 0.0;
    }
};

struct CompositeCarry : FundingRate, AnnualRate {
    static constexpr const char* tag = "both";
    static constexpr auto fields() { return std::tuple_cat(FundingRate::fields(), AnnualRate::fields()); }
    double carry(const CarryInputs& held) const { return FundingRate::carry(held) + AnnualRate::carry(held); }
};

struct CarryModel : std::variant<NoCarry, FundingRate, AnnualRate, CompositeCarry> {
    using variant::variant;

    double carry(const CarryInputs& held) const {
        return std::visit([&](const auto& model) { return model.carry(held); }, *this);
    }

    // The overlay column that the model samples, where it samples one.
    std::optional<std::string_view> column() const;
};

}  // namespace torvex
