#include "indicators/windows/window_stats.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

struct WindowStatsRepr : SavedWindow<double> {
    double sum = 0.0;
    SavedHead head{};

    static constexpr const char* name = "struct WindowStatsRepr";
    static constexpr auto fields() {
        return std::tuple_cat(SavedWindow::fields(), std::tuple{gappy_state("sum", &WindowStatsRepr::sum),
                                                                added("head", &WindowStatsRepr::head)});
    }
};

}  // namespace

double WindowStats::sum_of(std::array<std::span<const double>, 2> runs) {
    double sum = 0.0;
    for (const auto run : runs) {
        for (const double value : run) sum = sum + value;
    }
    return sum;
}

double WindowStats::downside_dev(double threshold) const {
    // In the loop below a NaN, or an infinite gain, would pass for a sample without a shortfall.
    if (!std::isfinite(sum_)) return std::numeric_limits<double>::quiet_NaN();
    double sum = -0.0;
    window_.each([&](double value) {
        const double shortfall = std::fmin(value - threshold, 0.0);
        sum += shortfall * shortfall;
    });
    return std::sqrt(sum / static_cast<double>(period()));
}

Json WindowStats::save() const {
    Json::Object state;
    save_fields(WindowStatsRepr{{period(), window_.values()}, sum_, saved_head(window_.first_slot())}, state);
    largest_.save(state, "largest", sum_);
    return state;
}

Status WindowStats::load(const Json& saved) {
    const auto read = load_window<WindowStatsRepr>(saved, period());
    if (!read) return std::unexpected(read.error());
    window_.assign(read->window, read->head.value_or(0));
    sum_ = sum_of(window_.runs());
    if (is_sum(read->sum, sum_)) sum_ = read->sum;
    largest_.load(saved, "largest", sum_);
    return {};
}

}  // namespace torvex
