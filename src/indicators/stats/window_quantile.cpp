#include "indicators/stats/window_quantile.h"

#include "indicators/stats/saved_window.h"

namespace torvex {
namespace {

// The sorted values are saved for readers of the state, and made anew from the window.
struct WindowQuantileRepr {
    std::uint64_t period = 0;
    std::vector<double> window;

    static constexpr const char* name = "struct WindowQuantileRepr";
    static constexpr auto fields() {
        return std::tuple{state("period", &WindowQuantileRepr::period),
                          gappy_state("window", &WindowQuantileRepr::window)};
    }
};

}  // namespace

Json WindowQuantile::save() const {
    const auto sorted = this->sorted();
    return Json::Object{
        {"period", period()}, {"window", window_.save()}, {"sorted", Json::List(sorted.begin(), sorted.end())}};
}

Status WindowQuantile::load(const Json& saved) {
    WindowQuantileRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (Status status = expect_window(read.period, read.window.size(), period()); !status) return status;
    window_.assign(read.window);
    const auto end = std::ranges::reverse_copy(read.window, sorted_.get()).out;
    std::stable_sort(sorted_.get(), end, [](double left, double right) {
        return left < right || (std::isnan(right) && !std::isnan(left));
    });
    return {};
}

}  // namespace torvex
