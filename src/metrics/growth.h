// What an account grew by over a whole run, and how that compares with what it went through on the way.
#pragma once

#include "metrics/drawdowns.h"
#include "metrics/settings.h"

namespace torvex {

class Growth {
public:
    // Of the curve itself only the end counts, and how many bars it has.
    Growth(std::span<const double> equity, double initial_equity, const MetricSettings& settings);

    double final_equity() const { return final_; }
    // As a fraction of the initial equity; 0 where that was nothing.
    double total() const { return initial_ == 0.0 ? 0.0 : (final_ - initial_) / initial_; }
    // The yearly growth that makes the same of the initial equity. An account that ends with nothing has -1,
    // one that ends in debt has none.
    MaybeReal annual() const;

    MaybeReal calmar(const Drawdowns& drawdowns) const;  // the annual growth, over the deepest drawdown
    MaybeReal recovery_factor(const Drawdowns& drawdowns) const;  // the total growth, over the same
    // The annual growth above the risk-free rate, over the ulcer index.
    MaybeReal ulcer_performance(double ulcer_index) const;

private:
    MetricSettings settings_;
    std::size_t bars_;
    double initial_, final_;
};

}  // namespace torvex
