#include "evaluation/market.h"

#include <algorithm>

namespace torvex {
namespace {

// The columns of all schemas together, in an order that the bars have no say in.
SchemaPtr joined(std::vector<SchemaPtr> schemas) {
    if (schemas.size() == 1) return schemas.front();
    std::ranges::sort(schemas, {}, &Schema::columns);
    SchemaBuilder all;
    for (const SchemaPtr& schema : schemas) {
        for (const Schema::Column& column : schema->columns()) all.add_found(column.key, column.type);
    }
    return std::move(all).finish();
}

}  // namespace

Market::Market(std::span<const Snapshot> bars) : bars_(bars), ahead_(BarsAhead::first_of(bars, bars.size())) {
    const bool are_even = ahead_.size() == bars.size() && bars.size() <= KnownValues::most_bars;
    if (are_even) known_ = std::make_shared<KnownValues>(ahead_);
    // Most bars carry the same series in the same places as the bar before.
    std::span<const Snapshot::Entry> before;
    std::vector<SchemaPtr> schemas;
    for (const Snapshot& bar : bars) {
        const std::span<const Snapshot::Entry> entries = bar.entries();
        for (std::size_t i = 0; i < entries.size(); ++i) {
            const auto& [symbol, stream, atom] = entries[i];
            const bool is_known = i < before.size() && before[i].symbol == symbol && before[i].stream == stream;
            if (symbol && !is_known) note(entries[i]);
            if (atom.overlays && std::ranges::find(schemas, atom.overlays->schema()) == schemas.end()) {
                schemas.push_back(atom.overlays->schema());
            }
        }
        before = entries;
    }
    columns_ = joined(std::move(schemas));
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
