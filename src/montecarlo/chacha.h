// Random numbers that are the same on every machine: the keystream of ChaCha with eight rounds, from a 64-bit
// seed.
#pragma once

#include <array>
#include <cstdint>

namespace torvex {

class ChaCha8 {
public:
    explicit ChaCha8(std::uint64_t seed);

    std::uint32_t word() {
        if (next_ == words_.size()) refill();
        return words_[next_++];
    }
    std::uint64_t long_word() {
        const std::uint64_t low = word();
        return low | std::uint64_t{word()} << 32;
    }
    double real() { return static_cast<double>(long_word() >> 11) * 0x1p-53; }  // from 0 on and below 1
    std::uint64_t below(std::uint64_t bound);  // all alike; the bound is above 0

private:
    void refill();

    std::array<std::uint32_t, 8> key_;
    std::uint64_t block_ = 0;
    std::array<std::uint32_t, 64> words_;  // of four blocks
    std::size_t next_ = words_.size();
};

}  // namespace torvex
