/*
 * Measures how far the symbols of some snapshots share their bars, and finds two that trade by
 * turns. Both functions read the bars and keep nothing between calls. `overlap_of` counts a symbol
 * with or without a price, while `parted_in` looks at priced entries of the series that are read.
 */
#include "evaluation/overlap.h"

#include <algorithm>
#include <unordered_set>

namespace torvex {

Overlap overlap_of(std::span<const Snapshot> bars) {
    Overlap overlap;
    std::unordered_set<Symbol> universe, shared, here;
    for (std::size_t bar = 0; bar < bars.size(); ++bar) {
        here.clear();
        for (const Snapshot::Entry& entry : bars[bar].entries()) {
            if (entry.symbol) here.insert(*entry.symbol);
        }
        if (here.empty()) continue;
        ++overlap.bars;
        overlap.singletons += here.size() == 1;
        universe.insert(here.begin(), here.end());
        if (here.size() > 1) shared.insert(here.begin(), here.end());
        // Strictly more, so that the first of equally wide bars stays. `at` is an index into all
        // bars, even those skipped above, which `overlap.bars` leaves out.
        if (here.size() > overlap.widest.size()) {
            overlap.widest = {here.begin(), here.end()};
            overlap.at = bar;
        }
    }
    overlap.total = universe.size();
    for (const Symbol& symbol : universe) {
        if (!shared.contains(symbol)) overlap.isolated.insert(symbol);
    }
    return overlap;
}

std::optional<std::pair<Symbol, Symbol>> parted_in(std::span<const Snapshot> bars, const SeriesSet& series) {
    constexpr std::size_t some = 20;  // a stray bar tells nothing
    const auto is_one = [&](const Snapshot::Entry& entry) {
        return entry.symbol && entry.atom.has_price() && series.reads(*entry.symbol);
    };
    const auto share = [&](const Snapshot& one, const Snapshot& other) {
        return std::ranges::any_of(
            one.entries(), [&](const auto& entry) { return is_one(entry) && other.bar_of(*entry.symbol); });
    };
    std::vector<std::pair<const Snapshot*, const Snapshot*>> turns;
    const Snapshot* last = nullptr;
    for (const Snapshot& bar : bars) {
        if (std::ranges::none_of(bar.entries(), is_one)) continue;
        if (last && !share(bar, *last)) turns.emplace_back(last, &bar);
        last = &bar;
    }
    if (turns.size() < some) return {};
    // Rows that carry A, B, A, B and so on make 20 turns out of 21; the middle one is then
    // `turns[10]`, of rows 10 and 11. One bar that shares a symbol with both sides is enough to
    // drop the pair.
    const auto [one, other] = turns[turns.size() / 2];
    const auto has_both = [&](const Snapshot& bar) { return share(*one, bar) && share(*other, bar); };
    if (std::ranges::any_of(bars, has_both)) return {};
    // The search finds an entry, since bars without one were passed over before `turns` was
    // filled.
    const auto symbol_of = [&](const Snapshot& bar) {
        return *std::ranges::find_if(bar.entries(), is_one)->symbol;
    };
    return std::pair(symbol_of(*one), symbol_of(*other));
}

}  // namespace torvex
