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
- C++ — `Pick::matching(selector)` with the symbol in its selector, instead of `Pick()`

Note this is *not* how an absent series is reported. A strategy whose declared symbol does not quote on a given bar reads `None` and does not advance; a declared symbol absent from the entire stream is refused up front, by name.)";

}  // namespace

// A pick that can stop a run goes by row, so that every node has seen the bars before the one that stopped it.
Pick::Pick(Selector selector, bool sole_fallback)
    : Cloned(Shape{1, selector.is_empty()}), selector_(std::move(selector)), sole_fallback_(sole_fallback) {}

const Atom* Pick::picked(const Snapshot& snapshot) const {
    if (selector_.is_empty()) {
        const auto sole = snapshot.sole_atom();
        if (!sole) {
            // The pattern holds braces of its own, so the count is put in by hand.
            std::string message(kSeveralSeries);
            throw Stopped(message.replace(message.find("{}"), 2, shown(sole.error())));
        }
        return *sole;
    }
    if (const Atom* found = snapshot.find(selector_)) return found;
    if (!sole_fallback_) return nullptr;

    const Snapshot::Entry* sole = nullptr;
    for (const Snapshot::Entry& entry : snapshot.entries()) {
        if (!entry.atom.is_priceable()) continue;
        if (sole) return nullptr;
        sole = &entry;
    }
    const bool other_symbol = sole && selector_.symbol && sole->symbol && *sole->symbol != *selector_.symbol;
    return sole && !other_symbol ? &sole->atom : nullptr;
}

}  // namespace torvex
