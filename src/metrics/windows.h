// A run judged window by window. Positions that a window finds open count as opened on its first bar, at what
// their units had cost.
#pragma once

#include <atomic>

#include "backtest/run_report.h"
#include "metrics/metrics.h"

namespace torvex {

struct WindowMetrics {
    Metrics metrics;
    std::uint64_t start_bar = 0, end_bar = 0;  // the window's first and last bar, as the run counts them
};

// One window after the other; the last may be shorter.
std::vector<WindowMetrics> windowed_metrics(const RunReport& report, std::uint64_t length,
                                            const MetricSettings& settings, const std::atomic<bool>& stop);

// A window of full length for each bar that one can start at.
std::vector<WindowMetrics> rolling_metrics(const RunReport& report, std::uint64_t length,
                                           const MetricSettings& settings, const std::atomic<bool>& stop);

Json save(const WindowMetrics& window);

}  // namespace torvex
