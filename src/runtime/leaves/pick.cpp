#include "runtime/leaves/pick.h"

#include "base/text.h"

namespace torvex {
namespace {

constexpr std::string_view kSeveralSeries =
    R"(Snapshot::sole_atom_or_panic: no leaf named an asset, and this bar carries {} priceable series — there is no single one to unpack.

This is an *unrooted* context: one that blesses no series of its own, so every leaf under it has to name its asset. Those are a pairs document (two legs, neither privileged), a portfolio's `weights:` / `rebalance_on:`, and a `!sharpe`-style embedded `strategy:`. A single-asset, basket or multi-asset document blesses its own symbol and does not reach this.

To fix, name the asset on the leaf:

- YAML — `!close { source: !pick { symbol: BTCUSDT } }`
- Python — `close(pick("BTCUSDT"))`

Note this is *not* how an absent series is reported. A strategy whose declared symbol does not quote on a given bar reads `None` and does not advance; a declared symbol absent from the entire stream is refused up front, by name.)";

// The only atom with a candle, if there is one.
const Atom* sole_atom(const Snapshot& snapshot) {
    const auto sole = snapshot.sole_atom();
    if (sole) return *sole;
    // The pattern holds braces of its own, so the count is put in by hand.
    std::string message(kSeveralSeries);
    throw Stopped(message.replace(message.find("{}"), 2, shown(sole.error())));
}

// What a selector takes that matched nothing: the only atom with a candle, unless that one has another symbol.
const Atom* sole_atom_instead(const Snapshot& snapshot, const Selector& selector) {
    const Snapshot::Entry* sole = nullptr;
    for (const Snapshot::Entry& entry : snapshot.entries()) {
        if (!entry.atom.is_priceable()) continue;
        if (sole) return nullptr;
        sole = &entry;
    }
    const bool other_symbol = sole && selector.symbol && sole->symbol && *sole->symbol != *selector.symbol;
    return sole && !other_symbol ? &sole->atom : nullptr;
}

}  // namespace

// A pick that can stop a run goes by row, so that all nodes have then taken the bars before the one that
// stopped it.
Pick::Pick(Selector selector, bool sole_fallback)
    : Cloned(Shape{.by_row = selector.is_empty()}),
      selector_(std::move(selector)),
      sole_fallback_(sole_fallback) {}

const Atom* Pick::update(const Snapshot& snapshot) {
    last_ = nullptr;  // a bar that stops the run leaves no atom of an earlier one behind
    if (selector_.is_empty()) return last_ = sole_atom(snapshot);

    last_ = snapshot.find(selector_);
    if (!last_ && sole_fallback_) last_ = sole_atom_instead(snapshot, selector_);
    return last_;
}

Slice<Atom> Pick::update_slice(std::span<const Snapshot> snapshots, const Atom** room) {
    const Atom** output = room;
    for (const Snapshot& snapshot : snapshots) *output++ = update(snapshot);  // here no virtual call for each
    return {room, snapshots.size()};
}

}  // namespace torvex
