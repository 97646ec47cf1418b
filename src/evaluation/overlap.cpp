#include "evaluation/overlap.h"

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

}  // namespace torvex
