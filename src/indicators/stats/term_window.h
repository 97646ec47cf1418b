// The last `period` terms of an indicator whose terms are 0 or more, such as variances and money flows. Rounding
// left by terms that have gone neither makes up a sum nor hides one: it is 0 exactly when every held term is.
#pragma once

#include "indicators/stats/window_stats.h"

namespace torvex {

class TermWindow {
public:
    explicit TermWindow(std::size_t period) : stats_(period) {}

    // Whether the window is full now.
    bool update(double term) {
        const double oldest = stats_.window().is_full() ? stats_.window().oldest() : 0.0;
        const bool is_full = stats_.update(term);
        // The zeros before the oldest term that is left are looked at once in their time in the window.
        if (oldest != 0.0 && (stats_.mean() <= 0.0 || (term == 0.0 && stats_.window().all(is_zero))))
            [[unlikely]]
            stats_.add_up();
        return is_full;
    }

    std::size_t period() const { return stats_.period(); }
    double mean() const { return stats_.mean(); }

    void clear() { stats_.clear(); }
    Json save() const { return stats_.save(); }
    Status load(const Json& saved) { return stats_.load(saved); }

private:
    static bool is_zero(double term) { return term == 0.0; }

    WindowStats stats_;
};

}  // namespace torvex
