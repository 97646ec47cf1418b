// Random strategy documents out of the table of tags, so that each expression of the language comes up, and a random
// market for them with all that real data has.
#pragma once

#include <random>

#include "spec/strategies/strategy_document.h"

namespace torvex {

class Dice {
public:
    explicit Dice(std::uint64_t seed) : random_(seed) {}

    std::size_t below(std::size_t count) { return random_() % count; }
    bool one_in(std::size_t count) { return below(count) == 0; }
    double real(double low, double high) { return std::uniform_real_distribution(low, high)(random_); }
    const auto& one_of(const auto& items) { return items[below(std::size(items))]; }

private:
    std::mt19937_64 random_;
};

// A document of any kind that can be built for the market below; `text` is what it says.
struct RandomDocument {
    StrategyDocument document;
    std::string text;
};
RandomDocument random_document(Dice& dice);

// Bars of BTC and ETH with times, streams and the columns `rate` and `calm`. Some lack a symbol, a close or all of it.
std::vector<Snapshot> random_market(Dice& dice, std::size_t count);

}  // namespace torvex
