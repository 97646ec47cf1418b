#include "metrics/run_slice.h"

#include <algorithm>

#include "metrics/growth.h"

namespace torvex {

double RunSlice::total_return() const { return Growth(equity, initial_equity, {}).total(); }

RunSlice whole_run(const RunReport& report) {
    return {.equity = report.equity_curve,
            .initial_equity = report.initial_equity,
            .ruin_bar = report.ruin_bar,
            .fills = report.fills,
            .positions = Positions(report.open_positions)};
}

Slicer::Slicer(const RunReport& report)
    : report_(&report), ahead_(report.fills), positions_(report.open_positions) {}

void Slicer::go_to(std::uint64_t bar) {
    while (!ahead_.empty() && ahead_.front().bar < bar) {
        positions_.book(ahead_.front());
        ahead_ = ahead_.subspan(1);
    }
}

RunSlice Slicer::cut(std::uint64_t start, std::uint64_t end) {
    go_to(start);
    const std::span<const double> curve = report_->equity_curve;
    const auto fills_end = std::ranges::lower_bound(ahead_, end, {}, &BarFill::bar);
    RunSlice slice = {.equity = curve.subspan(start, end - start),
                      .initial_equity = start == 0 ? report_->initial_equity : curve[start - 1],
                      .first_bar = start,
                      .fills = {ahead_.begin(), fills_end},
                      .positions = positions_};
    slice.positions.restart(start);
    const std::optional<std::uint64_t> ruin_bar = report_->ruin_bar;
    if (ruin_bar && *ruin_bar < end) slice.ruin_bar = std::max(*ruin_bar, start) - start;
    return slice;
}

}  // namespace torvex
