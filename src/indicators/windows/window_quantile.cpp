#include "indicators/windows/window_quantile.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

// The sorted values are saved for readers of the state, and made anew from the window.
struct WindowQuantileRepr : SavedWindow<double> {
    static constexpr const char* name = "struct WindowQuantileRepr";
};

}  // namespace

Json WindowQuantile::save() const {
    const auto sorted = this->sorted();
    Json::Object saved{{"sorted", save_items(sorted)}};
    save_fields(WindowQuantileRepr{{period(), window_.values()}}, saved);
    return saved;
}

Status WindowQuantile::load(const Json& saved) {
    const auto read = load_window<WindowQuantileRepr>(saved, period());
    if (!read) return std::unexpected(read.error());
    window_.assign(read->window);
    const auto end = std::ranges::reverse_copy(read->window, sorted_.get()).out;
    std::stable_sort(sorted_.get(), end, [](double left, double right) {
        return left < right || (std::isnan(right) && !std::isnan(left));
    });
    return {};
}

}  // namespace torvex
