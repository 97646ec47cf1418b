// The way from a document to a report. It touches nothing of Python, and may be taken on many threads at once.
#pragma once

#include <atomic>

#include "backtest/run_report.h"
#include "evaluation/account_settings.h"
#include "spec/strategies/strategy_document.h"

namespace torvex {

// Refuses bars that never carry a symbol which the document trades: the run would tell of no trade and no error.
Status check_symbols(const StrategyDocument& document, const Market& market);

// Trades a document over the market's bars, on an account of its own. `stop` is asked on every bar, and throws
// Stopped: there is no report of half a run.
Result<RunReport> run_document(const StrategyDocument& document, const Market& market,
                               const AccountSettings& account, const std::atomic<bool>& stop);

}  // namespace torvex
