// The last `period` reals, also in ascending order, so that any order statistic is read at once.
#pragma once

#include "indicators/windows/ring.h"

namespace torvex {

// NaN has no place among the numbers: it is kept behind them, and while one is held every reading is NaN.
class WindowQuantile {
public:
    explicit WindowQuantile(std::size_t period) : window_(period), sorted_(room_for<double>(period)) {}
    WindowQuantile(const WindowQuantile& other) : window_(other.window_), sorted_(room_for<double>(period())) {
        std::ranges::copy(other.sorted(), sorted_.get());
    }
    WindowQuantile(WindowQuantile&&) noexcept = default;
    WindowQuantile& operator=(WindowQuantile&&) noexcept = default;

    // Whether the window is full now. A new value goes before those that equal it, and the oldest of them
    // leaves from the end of their run.
    bool update(double x) {
        const auto sorted = this->sorted();
        std::size_t vacant = sorted.size();
        if (window_.is_full()) {
            const double oldest = window_.oldest();
            vacant = std::isnan(oldest) ? sorted.size() - 1 : count_up_to(oldest, sorted) - 1;
        }
        const std::size_t place = std::isnan(x) ? sorted.size() : count_below(x, sorted);
        double* const at = sorted_.get();
        if (place <= vacant) {
            std::copy_backward(at + place, at + vacant, at + vacant + 1);
            at[place] = x;
        } else {
            std::copy(at + vacant + 1, at + place, at + vacant);
            at[place - 1] = x;
        }
        window_.push(x);
        return window_.is_full();
    }

    std::size_t period() const { return window_.capacity(); }

    // Of a full window: the value below which the fraction q, from 0 to 1, of the others lies, interpolated
    // between its two neighbours.
    double quantile(double q) const {
        const auto sorted = this->sorted();
        if (sorted.size() == 1 || std::isnan(sorted.back())) return sorted.back();
        const double position = static_cast<double>(sorted.size() - 1) * q;
        const auto low = static_cast<std::size_t>(position), high = std::min(low + 1, sorted.size() - 1);
        const double share = position - static_cast<double>(low);
        return share * sorted[high] + (1.0 - share) * sorted[low];
    }
    // Of a full window: the fraction of its values that are not greater than x.
    double rank(double x) const {
        const auto sorted = this->sorted();
        if (std::isnan(sorted.back())) return sorted.back();
        return static_cast<double>(count_up_to(x, sorted)) / static_cast<double>(sorted.size());
    }

    void clear() { window_.clear(); }
    Json save() const;
    Status load(const Json& saved);

private:
    std::span<const double> sorted() const { return {sorted_.get(), window_.size()}; }

    static std::size_t count_below(double x, std::span<const double> sorted) {
        return count_leading(sorted, [x](double value) { return value < x; });
    }
    static std::size_t count_up_to(double x, std::span<const double> sorted) {
        return count_leading(sorted, [x](double value) { return value <= x; });
    }
    // A search without branches, because the processor cannot predict where a price falls among those before
    // it.
    static std::size_t count_leading(std::span<const double> sorted, auto holds) {
        if (sorted.empty()) return 0;
        const double* from = sorted.data();
        for (std::size_t left = sorted.size(); left > 1;) {
            const std::size_t half = left / 2;
            from += holds(from[half - 1]) * half;
            left -= half;
        }
        return static_cast<std::size_t>(from - sorted.data()) + holds(*from);
    }

    Ring<double> window_;
    Room<double> sorted_;
};

}  // namespace torvex
