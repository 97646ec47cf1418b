#include "snapshot/snapshot.h"

#include <algorithm>
#include <atomic>

#include "snapshot/symbol_index.h"

namespace torvex {
namespace {

// From this many entries on, a lookup by symbol goes through the index.
constexpr std::size_t kWide = 32;

// Of a narrow snapshot without repeated symbols, which needs no index.
const SymbolIndex& kNoIndex = *new SymbolIndex;

// Most snapshots have one entry, and are asked several times a bar. To compare the ends is quicker than to count.
bool has_one(const std::vector<Snapshot::Entry>& entries) {
    return !entries.empty() && std::next(entries.begin()) == entries.end();
}

}  // namespace

struct Snapshot::Body {
    std::vector<Entry> entries;

    Body() = default;
    explicit Body(const std::vector<Entry>& copied) : entries(copied) {}
    ~Body() { drop_index(); }

    const SymbolIndex& index() {
        const SymbolIndex* ready = index_.load(std::memory_order_acquire);
        return ready ? *ready : make_index();
    }
    // Whether somebody has found that it needs none: there are few entries, and each stands for itself.
    bool is_plain() const { return index_.load(std::memory_order_acquire) == &kNoIndex; }
    // Whether somebody has found that each entry stands for itself, however many there are.
    bool is_each_alone() const {
        const SymbolIndex* ready = index_.load(std::memory_order_acquire);
        return ready && ready->joined.empty();
    }
    void drop_index() {
        if (!index_.load(std::memory_order_relaxed)) return;
        const SymbolIndex* dropped = index_.exchange(nullptr, std::memory_order_relaxed);
        if (dropped != &kNoIndex) delete dropped;
    }

private:
    // Threads that read the same bars seldom make it at the same time, and none waits: one of them may be missing in a
    // process that was forked.
    const SymbolIndex& make_index() {
        const bool needs_none = entries.size() < kWide && !has_repeated_symbols(entries);
        const SymbolIndex* made = needs_none ? &kNoIndex : new SymbolIndex(entries);
        const SymbolIndex* first = nullptr;
        if (index_.compare_exchange_strong(first, made, std::memory_order_acq_rel)) return *made;
        if (!needs_none) delete made;
        return *first;
    }

    std::atomic<const SymbolIndex*> index_ = nullptr;
};

Snapshot::Snapshot() : body_(std::make_shared<Body>()) {}

Snapshot Snapshot::of_atom(Atom atom) {
    Snapshot snapshot;
    snapshot.push({}, {}, std::move(atom));
    return snapshot;
}

const std::vector<Snapshot::Entry>& Snapshot::entries() const { return body_->entries; }

// The entries from the first on that can have the symbol.
inline std::span<const Snapshot::Entry> Snapshot::entries_from(const Symbol& symbol) const {
    const std::span<const Entry> entries = body_->entries;
    if (entries.size() < kWide) return entries;
    const auto& first = body_->index().first;
    const auto found = first.find(symbol);
    return found == first.end() ? std::span<const Entry>() : entries.subspan(found->second - entries.data());
}

const Atom* Snapshot::find(const Selector& selector) const {
    const std::span<const Entry> entries =
        selector.symbol ? entries_from(*selector.symbol) : std::span<const Entry>(body_->entries);
    const auto found = std::ranges::find_if(
        entries, [&](const Entry& entry) { return selector.matches(entry.symbol, entry.stream); });
    return found == entries.end() ? nullptr : &found->atom;
}

const Atom* Snapshot::find_untagged(const Symbol& symbol) const {
    for (const Entry& entry : entries_from(symbol)) {
        if (entry.symbol == symbol && !entry.stream) return &entry.atom;
    }
    return nullptr;
}

const Atom* Snapshot::atom_of(const Symbol& symbol) const {
    if (has_one(body_->entries)) {
        const Entry& only = body_->entries.front();
        return only.symbol == symbol ? &only.atom : nullptr;
    }
    if (body_->is_plain()) {
        for (const Entry& entry : body_->entries) {
            if (entry.symbol == symbol) return &entry.atom;
        }
        return nullptr;
    }
    for (const Entry& entry : entries_from(symbol)) {
        if (entry.symbol == symbol) return &atom_of(entry);
    }
    return nullptr;
}

const Atom& Snapshot::atom_of(const Entry& entry) const {
    if (has_one(body_->entries) || body_->is_each_alone() || !entry.symbol) return entry.atom;
    const auto& joined = body_->index().joined;
    if (joined.empty()) return entry.atom;
    const auto found = joined.find(*entry.symbol);
    return found == joined.end() ? entry.atom : found->second.atom;
}

bool Snapshot::is_first(const Entry& entry) const {
    if (has_one(body_->entries) || body_->is_each_alone()) return true;
    const auto& joined = body_->index().joined;
    if (joined.empty()) return true;
    const auto found = joined.find(*entry.symbol);
    return found == joined.end() || found->second.first == &entry;
}

const Candle* Snapshot::bar_of(const Symbol& symbol) const {
    const Atom* atom = atom_of(symbol);
    return atom && atom->has_price() ? &*atom->candle : nullptr;
}

std::size_t Snapshot::place_of(const Symbol& symbol) const {
    const std::span<const Entry> entries = entries_from(symbol);
    return &*std::ranges::find(entries, symbol, &Entry::symbol) - body_->entries.data();
}

const Atom* Snapshot::timed_atom() const {
    return size() < kWide ? find_timed(entries()) : body_->index().timed;
}

std::expected<const Snapshot::Entry*, std::size_t> Snapshot::sole_entry() const {
    const Entry* sole = nullptr;
    std::size_t count = 0;
    for (const Entry& entry : body_->entries) {
        if (entry.atom.has_price()) sole = &entry, ++count;
    }
    if (count > 1) return std::unexpected(count);
    return sole;
}

// The body, made this handle's alone, and about to change.
Snapshot::Body& Snapshot::own_body() {
    if (body_.use_count() > 1) {
        body_ = std::make_shared<Body>(body_->entries);
    } else {
        std::atomic_thread_fence(std::memory_order_acquire);  // after the last reader that let go of the body
        body_->drop_index();
    }
    return *body_;
}

std::vector<Snapshot::Entry>& Snapshot::own_entries() { return own_body().entries; }

void Snapshot::push(std::optional<Symbol> symbol, std::optional<StreamId> stream, Atom atom) {
    own_body().entries.push_back({std::move(symbol), std::move(stream), std::move(atom)});
}

void Snapshot::assign(const Selector& selector, Atom atom) {
    std::vector<Entry>& entries = own_body().entries;
    // A run over a frame puts each bar in the place of the last one.
    if (entries.size() == 1 && entries[0].symbol == selector.symbol && entries[0].stream == selector.stream) {
        entries[0].atom = std::move(atom);
        return;
    }
    std::erase_if(entries, [&](const Entry& entry) { return selector.matches(entry.symbol, entry.stream); });
    entries.push_back({selector.symbol, selector.stream, std::move(atom)});
}

}  // namespace torvex
