// Random strategy documents out of the table of tags, so that each expression of the language comes up, and a random
// market for them with all that real data has.
#pragma once

#include "dice.h"
#include "spec/strategies/strategy_document.h"

namespace torvex {

// A document of any kind that can be built for the market below; `text` is what it says.
struct RandomDocument {
    StrategyDocument document;
    std::string text;
};
RandomDocument random_document(Dice& dice);

// One that reads the hours of its symbols, whatever other series they have.
RandomDocument random_document_of_hours(Dice& dice);

// Bars of BTC and ETH with times, streams and the columns `rate` and `calm`. Some lack a symbol, a close or all of it. They
// are hours, by their times and their stream.
std::vector<Snapshot> random_market(Dice& dice, std::size_t count);
// The day that some hours make, of each symbol.
Snapshot day_of(std::span<const Snapshot> hours);
// The same market, with a day behind each six of its hours. It has a bar of its own, though it has opened before them.
std::vector<Snapshot> market_with_days(Dice& dice, std::size_t count);
// The whole bars among as many of these. All carry the same, so that much is known ahead.
std::vector<Snapshot> even_market(Dice& dice, std::size_t count);

}  // namespace torvex
