#include "metrics/drawdowns.h"

#include <algorithm>

#include "metrics/roundings.h"

namespace torvex {
namespace {

// What an equity has to be below in order to have fallen from a peak.
double surface_of(double peak) { return peak - kFewRoundings * std::fabs(peak); }

void for_each_segment(std::span<const double> equity, auto take) {
    // A curve starts with its first number: every comparison with a NaN peak would fail.
    const auto first = std::ranges::find_if_not(equity, [](double value) { return std::isnan(value); });
    if (first == equity.end()) return;
    double peak = *first, surface = surface_of(peak), trough = peak;
    DrawdownSegment segment{};
    segment.peak_bar = static_cast<std::uint64_t>(first - equity.begin());
    const auto close = [&] {
        if (segment.underwater_bars == 0) return;
        segment.depth_ratio = peak > 0.0 ? (peak - trough) / peak : 0.0;
        segment.duration_bars = segment.trough_bar - segment.peak_bar;
        take(segment);
    };
    for (std::uint64_t bar = segment.peak_bar; bar < equity.size(); ++bar) {
        const double value = equity[bar];
        if (value > peak) {
            close();
            peak = trough = value;
            surface = surface_of(peak);
            segment = {};
            segment.peak_bar = bar;
        } else if (value < surface) {
            ++segment.underwater_bars;
            if (value < trough) {
                trough = value;
                segment.trough_bar = bar;
            }
        }
    }
    close();
}

}  // namespace

std::vector<DrawdownSegment> drawdown_segments(std::span<const double> equity) {
    std::vector<DrawdownSegment> segments;
    for_each_segment(equity, [&](const DrawdownSegment& segment) { segments.push_back(segment); });
    return segments;
}

Drawdowns::Drawdowns(std::span<const DrawdownSegment> segments) {
    for (const DrawdownSegment& segment : segments) add(segment);
}

Drawdowns::Drawdowns(std::span<const double> equity) {
    for_each_segment(equity, [&](const DrawdownSegment& segment) { add(segment); });
}

void Drawdowns::add(const DrawdownSegment& segment) {
    ++count;
    deepest = std::fmax(deepest, segment.depth_ratio);
    longest = std::max(longest, segment.underwater_bars);
    underwater += segment.underwater_bars;
    depths_ += segment.depth_ratio;
}

double ulcer_index(std::span<const double> equity) {
    double peak = 0.0, squares = 0.0;
    for (const double value : equity) {
        peak = value > peak ? value : peak;
        const double below = (value - peak) / peak;
        squares += peak > 0.0 ? below * below : 0.0;
    }
    const double index = std::sqrt(share_of(squares, equity.size()));
    return is_rounding(index) ? 0.0 : index;
}

}  // namespace torvex
