// Where an equity curve lies below what it had reached before. The equity before the first bar is no point of
// it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "metrics/ratios.h"

namespace torvex {

// From a peak down to the lowest equity after it, and on to the bar that exceeds the peak, or to the end.
struct DrawdownSegment {
    std::uint64_t peak_bar;
    std::uint64_t trough_bar;
    double depth_ratio;             // of the peak; 0 where that is not above zero
    std::uint64_t duration_bars;    // from peak to trough
    std::uint64_t underwater_bars;  // those strictly below the peak
};

std::vector<DrawdownSegment> drawdown_segments(std::span<const double> equity);

// Several segments together.
struct Drawdowns {
    Drawdowns() = default;
    explicit Drawdowns(std::span<const DrawdownSegment> segments);
    explicit Drawdowns(std::span<const double> equity);  // those of a curve

    std::uint64_t count = 0;
    double deepest = 0.0;
    std::uint64_t longest = 0;  // in bars under water, as all durations here
    std::uint64_t underwater = 0;

    MaybeReal average_depth() const { return mean_of(depths_, count); }
    MaybeReal average_duration() const { return mean_of(static_cast<double>(underwater), count); }
    double share_of_time(std::uint64_t bars) const { return share_of(static_cast<double>(underwater), bars); }

private:
    void add(const DrawdownSegment& segment);

    double depths_ = -0.0;
};

// The root of the mean square of how far each bar lies below the highest equity so far.
double ulcer_index(std::span<const double> equity);

}  // namespace torvex
