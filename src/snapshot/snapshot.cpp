#include "snapshot/snapshot.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <unordered_map>

namespace torvex {
namespace {

// From this many entries on, a lookup by symbol goes through the index.
constexpr std::size_t kWide = 32;

// The position of each symbol's first entry. Symbols whose hashes collide share a place, so a scan that starts
// there misses neither.
using SymbolIndex = std::unordered_map<std::uint64_t, std::size_t>;

SymbolIndex index_of(const std::vector<Snapshot::Entry>& entries) {
    SymbolIndex index;
    index.reserve(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (entries[i].symbol) index.try_emplace(entries[i].symbol->hash(), i);
    }
    return index;
}

}  // namespace

struct Snapshot::Body {
    std::vector<Entry> entries;

    Body() = default;
    explicit Body(const std::vector<Entry>& copied) : entries(copied) {}
    ~Body() { drop_index(); }

    std::size_t first_position(const Symbol& symbol) {
        const SymbolIndex* ready = index.load(std::memory_order_acquire);
        if (!ready) {
            const std::lock_guard lock(building);
            ready = index.load(std::memory_order_relaxed);
            if (!ready) index.store(ready = new SymbolIndex(index_of(entries)), std::memory_order_release);
        }
        const auto found = ready->find(symbol.hash());
        return found == ready->end() ? entries.size() : found->second;
    }
    void drop_index() {
        if (index.load(std::memory_order_relaxed)) delete index.exchange(nullptr, std::memory_order_relaxed);
    }

private:
    std::atomic<const SymbolIndex*> index = nullptr;
    std::mutex building;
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
    return entries.size() < kWide ? entries : entries.subspan(body_->first_position(symbol));
}

const Atom* Snapshot::find(const Selector& selector) const {
    const std::span<const Entry> entries =
        selector.symbol ? entries_from(*selector.symbol) : std::span<const Entry>(body_->entries);
    const auto found = std::ranges::find_if(
        entries, [&](const Entry& entry) { return selector.matches(entry.symbol, entry.stream); });
    return found == entries.end() ? nullptr : &found->atom;
}

const Candle* Snapshot::bar_of(const Symbol& symbol) const {
    for (const Entry& entry : entries_from(symbol)) {
        if (entry.symbol == symbol && entry.atom.candle) return &*entry.atom.candle;
    }
    return nullptr;
}

std::expected<const Atom*, std::size_t> Snapshot::sole_atom() const {
    const Atom* sole = nullptr;
    std::size_t count = 0;
    for (const Entry& entry : body_->entries) {
        if (entry.atom.is_priceable()) sole = &entry.atom, ++count;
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
