// What a snapshot finds out about its entries once, for all who read them.
#pragma once

#include <unordered_map>

#include "snapshot/snapshot.h"

namespace torvex {

// An entry of this stream says that its symbol has no price, but for who picks one of its series.
inline constexpr std::string_view kUnpriced = "";

struct SymbolIndex {
    using Entry = Snapshot::Entry;

    // A symbol with several entries, such as its hourly and its daily bars beside a series of funding rates, as
    // one atom. The prices are those of the entry without a stream, or else of the finest cadence, or else of the
    // first stream by name. In the same order the others add what that one lacks: a time, and columns.
    struct Joined {
        const Entry* first;
        Atom atom;
    };

    SymbolIndex() = default;
    explicit SymbolIndex(const std::vector<Entry>& entries);

    std::unordered_map<Symbol, const Entry*, SymbolPlace> first;  // of each symbol
    std::unordered_map<Symbol, Joined, SymbolPlace> joined;
    const Atom* timed = nullptr;
};

bool has_repeated_symbols(std::span<const Snapshot::Entry> entries);

// The atom that has the time of the whole bar.
const Atom* find_timed(std::span<const Snapshot::Entry> entries);

}  // namespace torvex
