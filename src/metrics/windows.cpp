#include "metrics/windows.h"

#include "base/parallel.h"

namespace torvex {
namespace {

// Windows that start `step` bars apart.
std::vector<WindowMetrics> metrics_of_windows(const RunReport& report, std::uint64_t count,
                                              std::uint64_t length, std::uint64_t step,
                                              const MetricSettings& settings, const std::atomic<bool>& stop) {
    // A task takes the windows of some starts in a row. The positions at the first of them are found
    // beforehand, on one way through the run.
    const std::uint64_t windows_a_task = std::max<std::uint64_t>(16 / step, 1);
    std::vector<Slicer> tasks;
    Slicer slicer(report);
    for (std::uint64_t window = 0; window < count; window += windows_a_task) {
        slicer.go_to(window * step);
        tasks.push_back(slicer);
    }
    std::vector<WindowMetrics> windows(count);
    parallel_for(tasks.size(), stop, [&](std::size_t task) {
        Slicer slicer = tasks[task];
        RunFacts facts;
        const std::uint64_t first = task * windows_a_task;
        for (std::uint64_t window = first; window < std::min(first + windows_a_task, count); ++window) {
            const std::uint64_t start = window * step;
            const std::uint64_t end = std::min(start + length, report.equity_curve.size());
            facts.turn_to(slicer.cut(start, end), settings);
            windows[window] = {metrics_of(facts), start, end - 1};
        }
    });
    return windows;
}

}  // namespace

std::vector<WindowMetrics> windowed_metrics(const RunReport& report, std::uint64_t length,
                                            const MetricSettings& settings, const std::atomic<bool>& stop) {
    ensure(length > 0, "window length must be positive");
    const std::uint64_t bars = report.equity_curve.size();
    return metrics_of_windows(report, bars / length + (bars % length > 0), length, length, settings, stop);
}

std::vector<WindowMetrics> rolling_metrics(const RunReport& report, std::uint64_t length,
                                           const MetricSettings& settings, const std::atomic<bool>& stop) {
    ensure(length > 0, "window length must be positive");
    const std::uint64_t bars = report.equity_curve.size();
    return metrics_of_windows(report, bars < length ? 0 : bars - length + 1, length, 1, settings, stop);
}

Json save(const WindowMetrics& window) {
    return Json::Object{
        {"start_bar", window.start_bar}, {"end_bar", window.end_bar}, {"metrics", save(window.metrics)}};
}

}  // namespace torvex
