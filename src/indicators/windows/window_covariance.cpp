#include "indicators/windows/window_covariance.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

using Pair = WindowCovariance::Pair;

struct WindowCovarianceRepr : SavedWindow<Pair> {
    double sum_x = 0.0, sum_y = 0.0;
    SavedHead head{};

    static constexpr const char* name = "struct WindowCovarianceRepr";
    static constexpr auto fields() {
        return std::tuple_cat(SavedWindow::fields(),
                              std::tuple{gappy_state("sum_x", &WindowCovarianceRepr::sum_x),
                                         gappy_state("sum_y", &WindowCovarianceRepr::sum_y),
                                         added("head", &WindowCovarianceRepr::head)});
    }
};

}  // namespace

// Older versions read the sums, too.
Json WindowCovariance::save() const {
    WindowCovarianceRepr state{{period(), window().values()}, 0.0, 0.0, saved_head(window().first_slot())};
    for (const auto& [x, y] : state.window) {
        state.sum_x += x;
        state.sum_y += y;
    }
    return torvex::save(state);
}

Status WindowCovariance::load(const Json& saved) {
    const auto read = load_window<WindowCovarianceRepr>(saved, period());
    if (!read) return std::unexpected(read.error());
    sums_.assign(read->window, read->head.value_or(0));
    return {};
}

}  // namespace torvex
