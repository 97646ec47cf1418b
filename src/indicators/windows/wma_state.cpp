#include "indicators/windows/wma_state.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

constexpr const char* kZeroPeriod = "WMA period must be greater than zero";

struct WmaStateRepr : SavedWindow<double> {
    double sum = 0.0, weighted = 0.0;

    static constexpr const char* name = "struct WmaStateRepr";
    static constexpr auto fields() {
        return std::tuple_cat(SavedWindow::fields(),
                              std::tuple{gappy_state("sum", &WmaStateRepr::sum),
                                         gappy_state("weighted", &WmaStateRepr::weighted)});
    }
};

std::size_t positive(std::size_t period) {
    ensure(period > 0, kZeroPeriod);
    return period;
}

}  // namespace

WmaState::WmaState(std::size_t period)
    : window_(positive(period)),
      newest_weight_(static_cast<double>(period)),
      total_weight_(static_cast<double>(period * (period + 1) / 2)) {}

Json WmaState::save() const {
    Json::Object state;
    save_fields(WmaStateRepr{{period(), window_.values()}, sum_, weighted_}, state);
    largest_.save(state, "largest", sum_);
    return state;
}

Status WmaState::load(const Json& saved) {
    const auto read = load_window<WmaStateRepr>(saved, period(), kZeroPeriod);
    if (!read) return std::unexpected(read.error());
    window_.assign(read->window);
    std::tie(sum_, weighted_) = sums_of(window_.runs());
    if (is_sum(read->sum, sum_) && std::isfinite(read->weighted)) {
        sum_ = read->sum;
        weighted_ = read->weighted;
    }
    largest_.load(saved, "largest", sum_);
    return {};
}

}  // namespace torvex
