#include "snapshot/symbol_index.h"

#include <algorithm>
#include <limits>

namespace torvex {
namespace {

using Entry = Snapshot::Entry;
using Entries = std::vector<const Entry*>;

// Entries of one symbol with lower ranks come first. Only those with the same stream are left as they stand.
auto rank(const Entry* entry) {
    const std::string stream = entry->stream ? entry->stream->str() : "";
    std::uint64_t seconds = 0;
    if (entry->stream) {
        const Result<Frequency> cadence = Frequency::from_str(stream);
        seconds = cadence ? cadence->seconds() : std::numeric_limits<std::uint64_t>::max();
    }
    return std::tuple(!entry->atom.has_price(), seconds, stream);
}

std::optional<OverlayInfo> joined_overlays(const Entries& entries) {
    SchemaBuilder schema;
    std::vector<OverlayCell> cells;
    const OverlayInfo* first = nullptr;
    for (const Entry* entry : entries) {
        if (!entry->atom.overlays) continue;
        const OverlayInfo& overlays = *entry->atom.overlays;
        if (!first) first = &overlays;
        for (std::size_t i = 0; i < overlays.values().size(); ++i) {
            const Schema::Column& column = overlays.schema()->columns()[i];
            if (schema.add_found(column.key, column.type) == cells.size())
                cells.push_back(overlays.values()[i]);
        }
    }
    if (!first) return {};
    if (first->values().size() == cells.size()) return *first;
    return OverlayInfo(std::move(schema).finish(), std::move(cells));
}

Atom joined_atom(Entries entries) {
    std::ranges::stable_sort(entries, {}, rank);
    const auto has_time = [](const Entry* entry) { return entry->atom.time.has_value(); };
    const auto timed = std::ranges::find_if(entries, has_time);
    const auto is_unpriced = [](const Entry* entry) {
        return entry->stream && entry->stream->str() == kUnpriced;
    };
    const auto unpriced = std::ranges::find_if(entries, is_unpriced);
    return {(unpriced == entries.end() ? entries.front() : *unpriced)->atom.candle, joined_overlays(entries),
            timed == entries.end() ? std::nullopt : (*timed)->atom.time};
}

}  // namespace

SymbolIndex::SymbolIndex(const std::vector<Entry>& entries) : timed(find_timed(entries)) {
    first.reserve(entries.size());
    std::unordered_map<Symbol, Entries> repeated;
    for (const Entry& entry : entries) {
        if (!entry.symbol) continue;
        const auto [place, is_new] = first.try_emplace(*entry.symbol, &entry);
        if (is_new) continue;
        Entries& same = repeated[*entry.symbol];
        if (same.empty()) same.push_back(place->second);
        same.push_back(&entry);
    }
    for (const auto& [symbol, same] : repeated) {
        joined.emplace(symbol, Joined{same.front(), joined_atom(same)});
    }
}

bool has_repeated_symbols(std::span<const Entry> entries) {
    for (; !entries.empty(); entries = entries.subspan(1)) {
        const auto& symbol = entries.front().symbol;
        const auto is_same = [&](const Entry& other) { return other.symbol == symbol; };
        if (symbol && std::ranges::any_of(entries.subspan(1), is_same)) return true;
    }
    return false;
}

// Of several times the bar has the latest, which is that of the finest cadence.
const Atom* find_timed(std::span<const Entry> entries) {
    const auto rank = [](const Entry& entry) {
        return std::tuple(entry.atom.time.has_value(), entry.atom.is_priceable(), entry.atom.time);
    };
    const auto found = std::ranges::max_element(entries, {}, rank);
    return found == entries.end() ? nullptr : &found->atom;
}

}  // namespace torvex
