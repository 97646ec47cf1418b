// The last `period` reals with their running sum.
#pragma once

#include <bit>

#include "indicators/windows/ring.h"

namespace torvex {

// A sample that is not finite makes the sum not finite while it is held, and no longer. Nor does any other leave a trace: the
// sum of zeros is exactly 0.
//
// Adding and subtracting leaves rounding errors behind, as large as the sum was at its largest: nothing beside such values, and
// mere noise beside values a million times smaller. So a sum that has shrunk to less than a 64th of its largest is added up
// anew. Ordinary series keep the bits that they have.
class WindowSum {
public:
    explicit WindowSum(std::size_t period) : window_(period) {}

    // Whether the window is full now.
    bool update(double x) {
        if (!window_.is_full()) {
            sum_ = sum_ + x;
            window_.push(x);
            note(sum_);
            return window_.is_full();
        }
        const double oldest = window_.replace_oldest(x);
        sum_ = (sum_ - oldest) + x;
        // One comparison finds what is larger than ever, and what is dwarfed by that.
        if (largest_ - size_of(sum_) > k64Times) [[unlikely]]
            look_at(oldest);
        return true;
    }

    std::size_t period() const { return window_.capacity(); }
    bool is_full() const { return window_.is_full(); }
    const Ring<double>& window() const { return window_; }
    double sum() const { return sum_; }
    double mean() const { return sum_ / static_cast<double>(period()); }

    void clear() {
        window_.clear();
        largest_ = 0;
        sum_ = 0.0;
    }
    Json save() const;
    Status load(const Json& saved);

private:
    // The power of two alone: so hardly any saved state has to tell the largest, and integers cost each bar less than reals.
    static constexpr std::uint64_t k64Times = 6, kNotFinite = 0x7FF;
    static std::uint64_t size_of(double sum) { return std::bit_cast<std::uint64_t>(sum) >> 52 & kNotFinite; }
    void note(double sum) { largest_ = std::max(largest_, std::min(size_of(sum), kNotFinite - 1)); }

    // What isn't finite stays so while the value is held that makes it so. Even a few as large as this add up to infinity.
    void look_at(double oldest) {
        const bool is_right = std::isfinite(sum_) ? size_of(sum_) > largest_ : std::fabs(oldest) <= 1e300;
        is_right ? note(sum_) : add_up();
    }
    void add_up() {
        sum_ = sum_of(window_.runs());
        largest_ = 0;
        note(sum_);
    }
    // In the header and without a reference to the window, so that the loop around it can keep everything in registers.
    static double sum_of(std::array<std::span<const double>, 2> runs) {
        double sum = 0.0;
        for (const auto run : runs) {
            for (const double value : run) sum = sum + value;
        }
        return sum;
    }

    Ring<double> window_;
    double sum_ = 0.0;
    std::uint64_t largest_ = 0;  // that the sum has been since it was last added up
};

}  // namespace torvex
