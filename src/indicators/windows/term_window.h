// The last `period` terms of an indicator whose terms are 0 or more, such as variances and money flows. The
// mean is 0 exactly when every term in the window is 0, whatever rounding errors the running sum has gathered.
#pragma once

#include "indicators/windows/window_stats.h"

namespace torvex {

class TermWindow {
public:
    explicit TermWindow(std::size_t period) : stats_(period) {}

    // Whether the window is full now.
    bool update(double term) {
        count(term);
        return stats_.add(term);
    }

    std::size_t period() const { return stats_.period(); }

    // Of a full window.
    double mean() const {
        if (zeros_ >= period()) return 0.0;
        const double mean = stats_.mean();
        return mean > 0.0 ? mean : mean_without_rounding();
    }

    void clear() {
        stats_.clear();
        zeros_ = 0;
    }
    Json save() const { return stats_.save(); }
    Status load(const Json& saved) {
        if (Status status = stats_.load(saved); !status) return status;
        zeros_ = 0;
        stats_.window().each([&](double term) { count(term); });
        return {};
    }

private:
    // Written without a branch, because the processor cannot predict which bars rise and have a term.
    void count(double term) { zeros_ = (zeros_ + 1) * (term == 0.0); }

    double mean_without_rounding() const {
        double sum = 0.0;
        stats_.window().each([&](double term) { sum += term; });
        return sum / static_cast<double>(period());
    }

    WindowStats stats_;
    std::size_t zeros_ = 0;  // the terms since the last one that was not 0
};

}  // namespace torvex
