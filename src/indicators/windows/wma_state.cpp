#include "indicators/windows/wma_state.h"

namespace torvex {
namespace {

constexpr const char* kZeroPeriod = "WMA period must be greater than zero";

struct WmaStateRepr : WindowSum::Saved {
    double weighted = 0.0;

    static constexpr const char* name = "struct WmaStateRepr";
    static constexpr auto fields() {
        return std::tuple_cat(
            SavedWindow::fields(),
            std::tuple{gappy_state("sum", &WmaStateRepr::sum), gappy_state("weighted", &WmaStateRepr::weighted),
                       added("largest", &WmaStateRepr::largest)});
    }
};

std::size_t positive(std::size_t period) {
    ensure(period > 0, kZeroPeriod);
    return period;
}

}  // namespace

WmaState::WmaState(std::size_t period)
    : plain_(positive(period)),
      newest_weight_(static_cast<double>(period)),
      total_weight_(static_cast<double>(period * (period + 1) / 2)) {}

void WmaState::clear() { *this = WmaState(period()); }

Json WmaState::save() const { return torvex::save(WmaStateRepr{plain_.saved(), weighted_}); }

Status WmaState::load(const Json& saved) {
    const auto read = load_window<WmaStateRepr>(saved, period(), kZeroPeriod);
    if (!read) return std::unexpected(read.error());
    const bool is_known = plain_.resume(*read) && std::isfinite(read->weighted);
    weighted_ = is_known ? read->weighted : weighted_sum_of(plain_.window().runs());
    plain_.window().each([&](double value) { follow(value); });
    return {};
}

}  // namespace torvex
