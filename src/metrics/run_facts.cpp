#include "metrics/run_facts.h"

namespace torvex {

void RunFacts::turn_to(RunSlice run, const MetricSettings& settings) {
    ++run_;
    slice_ = std::move(run);
    settings_ = settings;
}

std::span<const double> RunFacts::bar_returns() {
    return known(bar_returns_, [&](std::vector<double>& returns) {
        per_bar_returns(slice_.equity, slice_.initial_equity, returns);
    });
}

const Returns& RunFacts::returns() {
    return known(returns_, [&](Returns& returns) { returns = Returns(bar_returns(), settings_); });
}

Ranked& RunFacts::ranked_returns() {
    return known(ranked_, [&](Ranked& ranked) { ranked.read(bar_returns()); });
}

const Drawdowns& RunFacts::drawdowns() {
    return known(drawdowns_, [&](Drawdowns& drawdowns) { drawdowns = Drawdowns(slice_.equity); });
}

double RunFacts::ulcer_index() {
    return known(ulcer_index_, [&](double& index) { index = torvex::ulcer_index(slice_.equity); });
}

const Blotter& RunFacts::blotter() {
    return known(blotter_, [&](Blotter& blotter) {
        blotter.read(slice_.fills, bars(), slice_.first_bar, slice_.positions);
    });
}

const Trades& RunFacts::trades() {
    return known(trades_, [&](Trades& trades) { trades = Trades(blotter().trades); });
}

}  // namespace torvex
