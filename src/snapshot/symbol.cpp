#include "snapshot/symbol.h"

#include <array>
#include <atomic>
#include <bit>
#include <cstring>
#include <memory>

namespace torvex {
namespace {

// Takes one little-endian word off the front of the bytes.
template <class Word>
std::uint64_t take(std::string_view& bytes) {
    Word word;
    std::memcpy(&word, bytes.data(), sizeof word);
    bytes.remove_prefix(sizeof word);
    return word;
}
static_assert(std::endian::native == std::endian::little);

}  // namespace

std::uint64_t fx_hash(std::string_view bytes) {
    std::uint64_t state = 0;
    while (bytes.size() >= 8) state = fx_step(state, take<std::uint64_t>(bytes));
    if (bytes.size() >= 4) state = fx_step(state, take<std::uint32_t>(bytes));
    if (bytes.size() >= 2) state = fx_step(state, take<std::uint16_t>(bytes));
    if (!bytes.empty()) state = fx_step(state, take<std::uint8_t>(bytes));
    return state;
}

// Threads that build strategies ask for names all the time, so nobody waits here: names are only ever put in front
// of a list that others may be reading.
const Symbol::Name& Symbol::name_of(std::string_view text) {
    struct Entry {
        Name name;
        const Entry* next;
    };
    static constinit std::array<std::atomic<const Entry*>, 1 << 16> lists;

    const std::uint64_t hash = fx_hash(text);
    std::atomic<const Entry*>& list = lists[hash >> 48];
    std::unique_ptr<Entry> added;
    while (true) {
        const Entry* first = list;
        for (const Entry* entry = first; entry; entry = entry->next) {
            if (entry->name.first == text) return entry->name;
        }
        if (!added) added.reset(new Entry{Name(text, hash), nullptr});
        added->next = first;
        if (list.compare_exchange_strong(first, added.get())) return added.release()->name;
    }
}

}  // namespace torvex
