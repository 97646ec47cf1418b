#include "indicators/windows/window_sum.h"

namespace torvex {

WindowSum::Saved WindowSum::saved() const {
    Saved state{{period(), window_.values()}, sum_};
    if (largest_ > size_of(sum_)) state.largest = std::bit_cast<double>(largest_ >> 1);
    return state;
}

bool WindowSum::resume(const Saved& saved) {
    window_.assign(saved.window);
    add_up();
    // It isn't where it was not finite, and where an older version has saved the rounding errors of what had long left.
    const bool is_known = std::fabs(saved.sum - sum_) <= 1e-9 * std::fabs(sum_);
    if (is_known) sum_ = saved.sum;
    largest_ = std::max(size_of(sum_), size_of(saved.largest.value_or(0.0)));
    return is_known;
}

Status WindowSum::load(const Json& saved) {
    const auto read = load_window<Saved>(saved, period());
    if (!read) return std::unexpected(read.error());
    resume(*read);
    return {};
}

}  // namespace torvex
