// One bar of several assets: a list of atoms in insertion order, each tagged by its symbol and stream. The same
// tags may appear more than once. A snapshot is a handle on a shared body: copying it copies no entry, and a
// change copies a body that others still see.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "market/atom.h"
#include "snapshot/selector.h"

namespace torvex {

class Snapshot {
public:
    struct Entry {
        std::optional<Symbol> symbol;
        std::optional<StreamId> stream;
        Atom atom;
    };

    Snapshot();
    static Snapshot of_atom(Atom atom);

    const std::vector<Entry>& entries() const;
    std::size_t size() const { return entries().size(); }

    // The first entry that matches, or null. Wide snapshots find a symbol through an index, which is built once
    // for all the threads that read the body.
    const Atom* find(const Selector& selector) const;

    // The first entry of a symbol that has no stream, or null: such bars fit every cadence.
    const Atom* find_untagged(const Symbol& symbol) const;

    // What reads a symbol reads all that the snapshot tells of it, whatever the order of the entries: where a
    // symbol has several, they are joined to one atom. Null for a symbol without any.
    const Atom* atom_of(const Symbol& symbol) const;
    const Atom& atom_of(const Entry& entry) const;
    const Candle* bar_of(const Symbol& symbol) const;

    // Of the first entry of a symbol that has one.
    std::size_t place_of(const Symbol& symbol) const;

    // Calls action(symbol, atom) for each symbol.
    void each_symbol(auto action) const {
        for (const Entry& entry : entries()) {
            if (entry.symbol && is_first(entry)) action(*entry.symbol, atom_of(entry));
        }
    }

    // The atom that has the time of the whole bar, if any of them has one: the latest of those with a candle. Null
    // for an empty snapshot.
    const Atom* timed_atom() const;

    // The only entry with a candle: null when there is none, the number of them when there are several.
    std::expected<const Entry*, std::size_t> sole_entry() const;

    void push(std::optional<Symbol> symbol, std::optional<StreamId> stream, Atom atom);

    // Puts one entry under the selector's own tags in place of every entry that it matches.
    void assign(const Selector& selector, Atom atom);

    // The entries, to be rewritten in place. What an entry shares with the one that replaces it is not counted anew.
    std::vector<Entry>& own_entries();

private:
    struct Body;
    Body& own_body();
    std::span<const Entry> entries_from(const Symbol& symbol) const;
    bool is_first(const Entry& entry) const;  // of its symbol

    std::shared_ptr<Body> body_;
};

}  // namespace torvex
