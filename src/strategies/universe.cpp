#include "strategies/universe.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {

Universe Universe::any_of(std::vector<Symbol> symbols) {
    Universe universe;
    universe.listed_.emplace(symbols.begin(), symbols.end());
    return universe;
}
Universe Universe::all_of(std::vector<Symbol> symbols) {
    Universe universe = any_of(symbols);
    universe.required_ = std::move(symbols);
    return universe;
}

SeriesSet Universe::series() const {
    if (!listed_) return PickedSeries{};
    std::vector<PickedSeries> series;
    for (const Symbol& symbol : *listed_) series.push_back(PickedSeries::prices_of(symbol));
    return SeriesSet(std::move(series));
}

void Universe::check(const Snapshot& bar, std::string_view strategy) const {
    const auto is_there = [&](const Symbol& symbol) { return bar.find({symbol, {}}) != nullptr; };
    const auto missing = std::ranges::find_if_not(required_, is_there);
    if (missing == required_.end()) return;
    const Atom* timed = bar.timed_atom();
    const std::string time = timed && timed->time ? fill(" of {}", timed->time->as_text()) : "";
    throw Stopped(
        fill(
            "{}: the installed strict universe requires every listed symbol to be present in every snapshot, but at "
            "least one is missing this bar. Either fix the data feed or install a lax universe (`any_of` / "
            "`Floating`) if silent skipping is what you want.",
            strategy),
        fill("the bar{} lacks `{}`", time, missing->str()));
}

}  // namespace torvex
