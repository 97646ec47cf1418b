#include "evaluation/significance.h"

namespace torvex {

MonteCarlo significance_of(const RunReport& report, const StrategyDocument& document, const Market& market,
                           const PaperSettings& account, const MetricSettings& settings,
                           const MonteCarloConfig& config, const std::atomic<bool>& stop) {
    const AccountSettings opened{.cash = report.initial_equity, .paper = account};
    const auto rerun = [&](BarSource& bars) -> std::optional<RunReport> {
        Result<PaperWallet> wallet = opened.open(market);
        if (!wallet) return {};
        try {
            Result<RunReport> by_chance = run_document(document, market, *wallet, bars, {.stop = &stop});
            return by_chance ? std::optional(std::move(*by_chance)) : std::nullopt;
        } catch (const Stopped&) {
            // A strategy that can't go on in another order of the bars tells nothing, and ends nothing.
            if (stop) throw;
            return {};
        }
    };
    return run_montecarlo(report, market.bars(), settings, config, rerun, stop);
}

}  // namespace torvex
