#include "montecarlo/chacha.h"

#include <algorithm>
#include <bit>

namespace torvex {
namespace {

// The same word of four blocks, which are worked on together.
using Lanes __attribute__((vector_size(16))) = std::uint32_t;

Lanes all(std::uint32_t word) { return Lanes{word, word, word, word}; }
Lanes rotated(Lanes words, int bits) { return words << bits | words >> (32 - bits); }

void quarter_round(Lanes& a, Lanes& b, Lanes& c, Lanes& d) {
    a += b, d = rotated(d ^ a, 16);
    c += d, b = rotated(b ^ c, 12);
    a += b, d = rotated(d ^ a, 8);
    c += d, b = rotated(b ^ c, 7);
}

// A product's high half, and one more where the low half and what a further draw adds to it run over: the
// bound's multiples then meet all values but a few alike, without a loop that rejects.
template <class Half, class Whole>
std::uint64_t scaled(std::uint64_t bound, auto draw) {
    constexpr int bits = 8 * sizeof(Half);
    const Whole product = Whole{draw()} * bound;
    const auto high = static_cast<Half>(product >> bits), low = static_cast<Half>(product);
    if (low <= static_cast<Half>(-bound)) return high;
    const auto more = static_cast<Half>(Whole{draw()} * bound >> bits);
    return high + (static_cast<Half>(low + more) < low);
}

}  // namespace

ChaCha8::ChaCha8(std::uint64_t seed) {
    // The key is drawn from a small generator, PCG32.
    for (std::uint32_t& word : key_) {
        seed = seed * 0x5851f42d4c957f2d + 0xa17654e46fbe17f3;
        word = std::rotr(static_cast<std::uint32_t>((seed >> 18 ^ seed) >> 27), static_cast<int>(seed >> 59));
    }
}

std::uint64_t ChaCha8::below(std::uint64_t bound) {
    if (bound <= 0xffff'ffff) return scaled<std::uint32_t, std::uint64_t>(bound, [this] { return word(); });
    return scaled<std::uint64_t, unsigned __int128>(bound, [this] { return long_word(); });
}

void ChaCha8::refill() {
    Lanes start[16] = {all(0x61707865), all(0x3320646e), all(0x79622d32),
                       all(0x6b206574)};  // "expand 32-byte k"
    for (int i = 0; i < 8; ++i) start[4 + i] = all(key_[i]);
    for (int lane = 0; lane < 4; ++lane, ++block_) {
        start[12][lane] = static_cast<std::uint32_t>(block_);
        start[13][lane] = static_cast<std::uint32_t>(block_ >> 32);
    }

    Lanes x[16];
    std::ranges::copy(start, x);
    for (int two_rounds = 0; two_rounds < 4; ++two_rounds) {
        for (int i = 0; i < 4; ++i) quarter_round(x[i], x[4 + i], x[8 + i], x[12 + i]);
        for (int i = 0; i < 4; ++i) {
            quarter_round(x[i], x[4 + (i + 1) % 4], x[8 + (i + 2) % 4], x[12 + (i + 3) % 4]);
        }
    }
    for (int i = 0; i < 16; ++i) {
        const Lanes words = x[i] + start[i];
        for (int lane = 0; lane < 4; ++lane) words_[16 * lane + i] = words[lane];
    }
    next_ = 0;
}

}  // namespace torvex
