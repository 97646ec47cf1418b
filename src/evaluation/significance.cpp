#include "evaluation/significance.h"

namespace torvex {

MonteCarlo significance_of(const RunReport& report, const StrategyDocument& document, const Market& market,
                           const PaperSettings& account, const MetricSettings& settings,
                           const MonteCarloConfig& config, const std::atomic<bool>& stop) {
    const AccountSettings opened{.cash = report.initial_equity, .paper = account};
    // What has run over these bars runs over them in any order, unless there is no more memory. A p-value of the paths that
    // are left would be off.
    const auto rerun = [&](BarSource& bars) {
        Result<PaperWallet> wallet = opened.open(market);
        if (!wallet) throw Stopped(wallet.error().text());
        Result<RunReport> by_chance = run_document(document, market, *wallet, bars, {.stop = &stop});
        if (!by_chance) throw Stopped(by_chance.error().text());
        return std::move(*by_chance);
    };
    return run_montecarlo(report, market.bars(), settings, config, rerun, stop);
}

}  // namespace torvex
