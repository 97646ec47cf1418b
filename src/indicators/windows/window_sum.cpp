#include "indicators/windows/window_sum.h"

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

struct WindowSumRepr : SavedWindow<double> {
    double sum = 0.0;
    MaybeReal largest{};  // where it is more than the sum itself

    static constexpr const char* name = "struct WindowStatsRepr";
    static constexpr auto fields() {
        return std::tuple_cat(SavedWindow::fields(), std::tuple{gappy_state("sum", &WindowSumRepr::sum),
                                                                added("largest", &WindowSumRepr::largest)});
    }
};

}  // namespace

Json WindowSum::save() const {
    WindowSumRepr state{{period(), window_.values()}, sum_};
    if (largest_ > size_of(sum_)) state.largest = std::bit_cast<double>(largest_ << 52);
    return torvex::save(state);
}

Status WindowSum::load(const Json& saved) {
    const auto read = load_window<WindowSumRepr>(saved, period());
    if (!read) return std::unexpected(read.error());
    window_.assign(read->window);
    add_up();
    // It isn't where it was not finite, and where an older version has saved the rounding errors of what had long left.
    const bool is_known = std::fabs(read->sum - sum_) <= 1e-9 * std::fabs(sum_);
    if (is_known) sum_ = read->sum;
    note(sum_);
    note(read->largest.value_or(0.0));
    return {};
}

}  // namespace torvex
