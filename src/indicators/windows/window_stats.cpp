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

double WindowStats::downside_dev(double threshold) const {
    // In the loop below a NaN, or an infinite gain, would pass for a sample without a shortfall.
    if (!std::isfinite(mean())) return std::numeric_limits<double>::quiet_NaN();
    double sum = 0.0;
    sums_.window().each([&](double value) {
        const double shortfall = std::fmin(value - threshold, 0.0);
        sum += shortfall * shortfall;
    });
    return std::sqrt(sum * share_);
}

// Older versions read the sum, too.
Json WindowStats::save() const {
    const Ring<double>& window = sums_.window();
    double sum = 0.0;
    window.each([&](double value) { sum += value; });
    return torvex::save(WindowStatsRepr{{period(), window.values()}, sum, saved_head(window.first_slot())});
}

Status WindowStats::load(const Json& saved) {
    const auto read = load_window<WindowStatsRepr>(saved, period());
    if (!read) return std::unexpected(read.error());
    sums_.assign(read->window, read->head.value_or(0));
    return {};
}

}  // namespace torvex
