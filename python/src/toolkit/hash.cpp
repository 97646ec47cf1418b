#include "python/src/toolkit/hash.h"

#include <bit>
#include <cstring>

namespace torvex::python {
namespace {

struct SipState {
    std::uint64_t v0 = 0x736f6d6570736575, v1 = 0x646f72616e646f6d, v2 = 0x6c7967656e657261,
                  v3 = 0x7465646279746573;

    void round() {
        v0 += v1;
        v1 = std::rotl(v1, 13) ^ v0;
        v0 = std::rotl(v0, 32);
        v2 += v3;
        v3 = std::rotl(v3, 16) ^ v2;
        v0 += v3;
        v3 = std::rotl(v3, 21) ^ v0;
        v2 += v1;
        v1 = std::rotl(v1, 17) ^ v2;
        v2 = std::rotl(v2, 32);
    }
    void mix(std::uint64_t word) {
        v3 ^= word;
        round();
        v0 ^= word;
    }
};

}  // namespace

Py_hash_t Hasher::finish() const {
    SipState state;
    std::size_t position = 0;
    std::uint64_t word = 0;
    for (; position + 8 <= bytes_.size(); position += 8) {
        std::memcpy(&word, bytes_.data() + position, 8);
        state.mix(word);
    }
    word = std::uint64_t{bytes_.size()} << 56;
    for (std::size_t i = position; i < bytes_.size(); ++i) {
        word |= std::uint64_t{static_cast<unsigned char>(bytes_[i])} << 8 * (i - position);
    }
    state.mix(word);
    state.v2 ^= 0xff;
    for (int i = 0; i < 3; ++i) state.round();
    const auto hash = static_cast<Py_hash_t>(state.v0 ^ state.v1 ^ state.v2 ^ state.v3);
    return hash == -1 ? -2 : hash;
}

}  // namespace torvex::python
