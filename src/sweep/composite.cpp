#include "sweep/composite.h"

#include <algorithm>

namespace torvex {

Stretch::Stretch(const RunSlice& slice)
    : equity(slice.equity.begin(), slice.equity.end()),
      initial_equity(slice.initial_equity),
      fills(slice.fills.begin(), slice.fills.end()) {
    blotter.read(slice.fills, equity.size(), slice.first_bar, slice.positions);
    for (BarFill& fill : fills) fill.bar -= slice.first_bar;
    for (Trade& trade : blotter.trades) {
        trade.entry_bar -= slice.first_bar;
        trade.exit_bar -= slice.first_bar;
    }
}

void Composite::append(Stretch stretch) {
    const double begins_with = equity_.empty() ? cash_ : equity_.back();
    const double scale = stretch.initial_equity > 0.0 ? begins_with / stretch.initial_equity : 1.0;
    const std::uint64_t offset = equity_.size();
    for (const double equity : stretch.equity) equity_.push_back(equity * scale);
    for (BarFill& fill : stretch.fills) {
        fill.bar += offset;
        Fill& order = fill.fill;
        for (double* amount : {&order.units, &order.requested_units, &order.commission}) *amount *= scale;
        fills_.push_back(fill);
    }
    for (Trade& trade : stretch.blotter.trades) {
        trade.entry_bar += offset;
        trade.exit_bar += offset;
        trade.units *= scale;
        trade.pnl *= scale;
        blotter_.trades.push_back(trade);
    }
    blotter_.exposed_bars += stretch.blotter.exposed_bars;
}

Metrics Composite::metrics(const MetricSettings& settings) const {
    RunSlice whole{.equity = equity_, .initial_equity = cash_, .fills = fills_};
    const auto ruin = std::ranges::find_if(equity_, [](double equity) { return equity <= 0.0; });
    if (ruin != equity_.end()) whole.ruin_bar = ruin - equity_.begin();
    RunFacts facts;
    facts.turn_to(std::move(whole), settings, blotter_);
    return metrics_of(facts);
}

}  // namespace torvex
