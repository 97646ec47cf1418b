// Runs for the tests of metrics: what a paper account leaves behind that trades three symbols at random,
// without costs, and closes everything at the end.
#pragma once

#include <gtest/gtest.h>
#include <random>

#include "backtest/run_report.h"
#include "metrics/metrics.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

inline constexpr MetricSettings year = {.bars_per_year = 252, .risk_free_rate = 0.02};
inline const std::atomic<bool> never = false;

inline RunReport random_run(std::size_t bars, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<SymbolBar> market;
    for (const char* name : {"BTC", "ETH", "SOL"}) market.push_back({Symbol(name), {100, 100, 100, 100, 1}});
    PaperWallet wallet(10'000);
    RunReport report;
    report.initial_equity = 10'000;
    for (std::uint64_t bar = 0; bar < bars; ++bar) {
        for (SymbolBar& entry : market) {
            const double price = entry.bar.close * (0.97 + 0.061 * static_cast<double>(random() % 1000) / 1000);
            entry.bar = {price, price, price, price, 1};
        }
        for (const Fill& order : wallet.advance(market)) report.fills.push_back({bar, order});
        report.equity_curve.push_back(wallet.equity());
        // Entries, exits in parts, exits and reversals, and most often nothing.
        const int target = static_cast<int>(random() % 7) - 3;
        if (random() % 3 == 0) wallet.set_position({market[random() % 3].symbol, static_cast<double>(target)});
    }
    for (const Fill& order : wallet.flatten()) report.fills.push_back({bars - 1, order});
    return report;
}

}  // namespace torvex
