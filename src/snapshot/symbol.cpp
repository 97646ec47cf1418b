#include "snapshot/symbol.h"

#include <bit>
#include <cstring>
#include <mutex>
#include <unordered_map>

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

struct HashOfText {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return fx_hash(text); }
};

}  // namespace

std::uint64_t fx_hash(std::string_view bytes) {
    std::uint64_t state = 0;
    while (bytes.size() >= 8) state = fx_step(state, take<std::uint64_t>(bytes));
    if (bytes.size() >= 4) state = fx_step(state, take<std::uint32_t>(bytes));
    if (bytes.size() >= 2) state = fx_step(state, take<std::uint16_t>(bytes));
    if (!bytes.empty()) state = fx_step(state, take<std::uint8_t>(bytes));
    return state;
}

const Symbol::Name& Symbol::name_of(std::string_view text) {
    static std::mutex lock;
    static auto& names = *new std::unordered_map<std::string, std::uint64_t, HashOfText, std::equal_to<>>;
    const std::lock_guard guard(lock);
    const auto known = names.find(text);
    return known == names.end() ? *names.emplace(text, fx_hash(text)).first : *known;
}

}  // namespace torvex
