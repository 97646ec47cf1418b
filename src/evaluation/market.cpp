#include "evaluation/market.h"

#include <algorithm>

namespace torvex {

Market::Market(std::span<const Snapshot> bars) : bars_(bars) {
    const BarsAhead even = BarsAhead::first_of(bars, KnownValues::most_bars);
    if (even.size() == bars.size()) known_ = std::make_shared<KnownValues>(even);
    // Most bars carry the same series in the same places as the bar before.
    std::span<const Snapshot::Entry> before;
    SeriesColumns columns;
    const auto schema_of = [](const Atom& atom) {
        return atom.overlays ? atom.overlays->schema().get() : nullptr;
    };
    for (const Snapshot& bar : bars) {
        const std::span<const Snapshot::Entry> entries = bar.entries();
        for (std::size_t i = 0; i < entries.size(); ++i) {
            const auto& [symbol, stream, atom] = entries[i];
            const bool is_known = i < before.size() && before[i].symbol == symbol && before[i].stream == stream;
            if (symbol && !is_known) note(entries[i]);
            const bool has_known = is_known && schema_of(atom) == schema_of(before[i].atom);
            if (atom.overlays && !has_known) columns.add({symbol, stream}, atom.overlays->schema());
        }
        before = entries;
    }
    columns_ = std::make_shared<const SeriesColumns>(std::move(columns));
}

void Market::note(const Snapshot::Entry& entry) {
    const auto place = std::ranges::lower_bound(series_, *entry.symbol, {}, &Series::symbol);
    if (place == series_.end() || place->symbol != *entry.symbol) {
        series_.insert(place, {*entry.symbol, entry.stream});
    } else if (place->stream != entry.stream) {
        place->stream.reset();
    }
}

}  // namespace torvex
