// Chance for tests: the same throws in every run.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>

namespace torvex {

class Dice {
public:
    explicit Dice(std::uint64_t seed) : random_(seed) {}

    std::size_t below(std::size_t count) { return random_() % count; }
    bool one_in(std::size_t count) { return below(count) == 0; }
    bool chance(double probability) { return real(0, 1) < probability; }
    double real(double low, double high) { return std::uniform_real_distribution(low, high)(random_); }
    const auto& one_of(const auto& items) { return std::data(items)[below(std::size(items))]; }
    void shuffle(auto& items) { std::ranges::shuffle(items, random_); }

private:
    std::mt19937_64 random_;
};

}  // namespace torvex
