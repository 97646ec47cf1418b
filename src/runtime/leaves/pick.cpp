#include "runtime/leaves/pick.h"

#include "base/text.h"

namespace torvex {
namespace {

constexpr std::string_view kSeveralSeries =
    R"(`close()` takes the only series of a bar. Among many symbols write `close(pick(symbol))`, and in a document `!close { source: !pick { symbol: BTC } }`.

Snapshot::sole_atom_or_panic: no leaf named an asset, and this bar carries {} priceable series — there is no single one to unpack.

This is an *unrooted* context: one that blesses no series of its own, so every leaf under it has to name its asset. Those are a pairs document (two legs, neither privileged), a portfolio's `weights:` / `rebalance_on:`, and a `!sharpe`-style embedded `strategy:`. A single-asset, basket or multi-asset document blesses its own symbol and does not reach this.

To fix, name the asset on the leaf:

- YAML — `!close { source: !pick { symbol: BTCUSDT } }`
- Python — `close(pick("BTCUSDT"))`

Note this is *not* how an absent series is reported. A strategy whose declared symbol does not quote on a given bar reads `None` and does not advance; a declared symbol absent from the entire stream is refused up front, by name.)";

}  // namespace

const Snapshot::Entry* sole_entry_or_stop(const Snapshot& snapshot) {
    const auto sole = snapshot.sole_entry();
    if (sole) return *sole;
    // The pattern holds braces of its own, so the count is put in by hand.
    std::string message(kSeveralSeries);
    throw Stopped(message.replace(message.find("{}"), 2, shown(sole.error())));
}

// A pick that can stop a run goes by row, so that all nodes have then taken the bars before the one that
// stopped it.
Pick::Pick(PickedSeries series)
    : Cloned(Shape{.by_row = series.selector.is_empty(), .series = series}), series_(std::move(series)) {}

const Atom* Pick::update(const Snapshot& snapshot) {
    last_ = nullptr;  // a bar that stops the run leaves no atom of an earlier one behind
    if (series_.selector.is_empty()) sole_entry_or_stop(snapshot);
    return last_ = series_.find(snapshot);
}

// Here without a call for each, but where a bar can stop the run.
Slice<Atom> Pick::update_slice(std::span<const Snapshot> snapshots, const Atom** room) {
    if (series_.selector.is_empty()) return DynIndicator::update_slice(snapshots, room);
    const Atom** output = room;
    for (const Snapshot& snapshot : snapshots) *output++ = series_.find(snapshot);
    if (output != room) last_ = output[-1];
    return {room, snapshots.size()};
}

}  // namespace torvex
