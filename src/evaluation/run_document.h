// The way from a document to a report. It touches nothing of Python, and may be taken on many threads at once.
#pragma once

#include "backtest/drive.h"
#include "evaluation/account_settings.h"
#include "spec/strategies/strategy_document.h"

namespace torvex {

// Those of some symbols that the market never carries; and all that it does carry.
std::set<std::string> missing_symbols(std::set<std::string> symbols, const Market& market);
std::set<std::string> carried_symbols(const Market& market);

// Refuses bars that never carry a symbol which a strategy trades: the run would tell of no trade and no error. `word` says
// what it is: "document".
Status check_symbols(std::string_view word, std::set<std::string> trades, const Market& market);
inline Status check_symbols(const StrategyDocument& document, const Market& market) {
    return check_symbols("document", document.trades(), market);
}

// The series that chains read, as they are written in Python; and a refusal of those which no bar carries, where rules of a
// strategy read them. It has rules for the symbols that it has met.
std::vector<NamedSeries> named_series(const SeriesSet& series);
Status expect_series(const Strategy& strategy, const Market& market);

// Trades a document over the market's bars, on an account of its own. `stop` ends it in the middle, with Stopped:
// there is no report of half a run.
Result<RunReport> run_document(const StrategyDocument& document, const Market& market,
                               const AccountSettings& account, const std::atomic<bool>& stop);

// The same on any account, and over bars that are made from those of the market as the run goes on.
Result<RunReport> run_document(const StrategyDocument& document, const Market& market, Wallet& account,
                               BarSource& bars, const DriveOptions& options = {});

}  // namespace torvex
