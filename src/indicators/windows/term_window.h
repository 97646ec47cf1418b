// The last `period` terms of an indicator whose terms are 0 or more, such as variances and money flows. The
// mean is 0 exactly when every term in the window is 0, whatever rounding errors the running sum has gathered.
#pragma once

#include "indicators/windows/window_stats.h"

namespace torvex {

class TermWindow {
public:
    explicit TermWindow(std::size_t period) : stats_(period) {}

    // Whether the window is full now.
    bool update(double term) { return stats_.update_erratic(term); }

    std::size_t period() const { return stats_.period(); }

    // Of a full window.
    double mean() const {
        if (stats_.is_full_of_zeros()) return 0.0;
        const double mean = stats_.mean();
        return mean > 0.0 ? mean : mean_without_rounding();
    }

    void clear() { stats_.clear(); }
    Json save() const { return stats_.save(); }
    Status load(const Json& saved) { return stats_.load(saved); }

private:
    double mean_without_rounding() const {
        double sum = 0.0;
        stats_.window().each([&](double term) { sum += term; });
        return sum / static_cast<double>(period());
    }

    WindowStats stats_;
};

}  // namespace torvex
