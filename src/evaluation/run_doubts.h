// What a caller may not have meant by a run. It trades all the same, and ends with a plausible number.
#pragma once

#include "backtest/strategy.h"
#include "evaluation/bar_doubts.h"
#include "evaluation/market.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

struct Closes;

// A run whose strategy has taken the first bar in, and has not traded yet.
struct BegunRun {
    const Strategy& strategy;
    const Market& market;
    const Wallet& account;
    const PaperWallet* wallet;         // null for a real account, whose costs are its own
    const Closes* of_frame = nullptr;  // whose market is one bar
};
Doubts doubts_about(const BegunRun& run);

// Of a run that begins anew on a real account which holds something already.
Doubts doubts_about_holdings(const Strategy& strategy, std::span<const Units> held);

// Of days that are built of so many bars with these times.
Doubts doubts_about_days(std::uint64_t built_of, std::span<const Timestamp> times);
std::vector<Timestamp> times_of(std::span<const Snapshot> bars);

// What bars carry beside their prices: kReadsTime, kReadsColumns, both or 0.
std::uint8_t carried_beside_prices(std::span<const Snapshot> bars);

// Of a reader of what no bar carries.
Doubts doubts_about_reader(std::string_view reader, std::uint8_t lacks);

// Of an indicator that reads a series which no bar carries.
Doubts doubts_about_absent(const SeriesSet& read, std::span<const Snapshot> bars);

// Of a run that goes on after a bar, and is given some that it has seen.
Doubts doubts_about_seen(std::span<const Snapshot> bars, std::optional<std::int64_t> last_bar);

}  // namespace torvex
