#include "indicators/smoothing.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

struct EmaStateRepr {
    double alpha = 0.0;
    MaybeReal value;

    static constexpr const char* name = "struct EmaState";
    static constexpr auto fields() {
        return std::tuple{state("alpha", &EmaStateRepr::alpha), state("value", &EmaStateRepr::value)};
    }
};

struct WilderStateRepr {
    std::uint64_t period = 0, seen = 0;
    double sum = 0.0;
    MaybeReal value;

    static constexpr const char* name = "struct WilderState";
    static constexpr auto fields() {
        return std::tuple{state("period", &WilderStateRepr::period), state("seen", &WilderStateRepr::seen),
                          gappy_state("sum", &WilderStateRepr::sum), state("value", &WilderStateRepr::value)};
    }
};

}  // namespace

std::uint64_t settling_bars(double rest) {
    if (rest <= 0.0) return 0;
    const double bars = std::ceil(-6.907755278982137 / std::log(rest));  // ln(0.001)
    if (bars >= 0x1p64) return std::numeric_limits<std::uint64_t>::max();
    return bars > 0.0 ? static_cast<std::uint64_t>(bars) : 0;
}

EmaState::EmaState(std::uint64_t period)
    : alpha_(2.0 / (static_cast<double>(period) + 1.0)), rest_(1.0 - alpha_) {
    ensure(period > 0, "EMA period must be greater than zero");
}

Json EmaState::save() const { return torvex::save(EmaStateRepr{alpha_, value_}); }

Status EmaState::load(const Json& saved) {
    EmaStateRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (read.alpha != alpha_) {
        return refuse(
            fill("state was saved with a smoothing factor of {} but this run is configured with {} — resuming "
                 "continues the same strategy, so the document must not have changed",
                 read.alpha, alpha_));
    }
    value_ = read.value;
    return {};
}

std::uint64_t WilderState::settling_bars() const {
    const double period = static_cast<double>(period_);
    return torvex::settling_bars((period - 1.0) / period);
}

Json WilderState::save() const { return torvex::save(WilderStateRepr{period_, seen_, sum_, value_}); }

Status WilderState::load(const Json& saved) {
    WilderStateRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (Status status = expect_period(read.period, period_); !status) return status;
    // An average or a seed that was saved when it was not finite is gone: begin again, or it would never come.
    if (!read.value && (read.seen >= period_ || std::isnan(read.sum))) return clear(), Status{};
    seen_ = read.seen;
    sum_ = read.sum;
    value_ = read.value;
    return {};
}

}  // namespace torvex
