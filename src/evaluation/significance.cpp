#include "evaluation/significance.h"

#include "evaluation/shuffled_market.h"

namespace torvex {

Result<MonteCarlo> significance_of(const RunReport& report, const StrategyDocument& document, const Market& market,
                                   const PaperSettings& account, const MetricSettings& settings,
                                   const MonteCarloConfig& config, const std::atomic<bool>& stop) {
    const ShuffledMarket shuffled(market);
    const AccountSettings opened{.cash = report.initial_equity, .paper = account};
    const auto rerun = [&](std::span<const std::uint64_t> order) -> std::optional<RunReport> {
        Result<PaperWallet> wallet = opened.open(market);
        if (!wallet) return {};
        ShuffledMarket::Bars bars(shuffled, order);
        try {
            Result<RunReport> by_chance = run_document(document, market, *wallet, bars, {.stop = &stop});
            return by_chance ? std::optional(std::move(*by_chance)) : std::nullopt;
        } catch (const Stopped&) {
            // A strategy that can't go on in another order of the bars tells nothing, and ends nothing.
            if (stop) throw;
            return {};
        }
    };
    return run_montecarlo(report, settings, config, rerun, stop);
}

}  // namespace torvex
