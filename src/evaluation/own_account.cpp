/*
 * Runs a document on a paper wallet made for this call, in one part, or in two where bars are set
 * aside for a warm-up.
 */
#include "evaluation/own_account.h"

#include "wallet/paper/paper_wallet.h"

namespace torvex {

Result<ResumableRun::Part> run_on_own_account(const StrategyDocument& document, std::span<const Snapshot> bars,
                                              const OwnAccountRun& run) {
    PaperWallet account(run.cash);
    for (const auto& [symbol, costs] : run.costs) account.set_costs_for(symbol, costs);
    Blueprint blueprint = blueprint_of(document);
    blueprint.trades.clear();  // the bars may lack any
    // So an account with no equity left counts as 1 while the strategy is built, and isn't refused
    // there.
    blueprint.needs_money = false;

    const auto drive = [&](std::span<const Snapshot> part, const RunState* resumed,
                           const DriveOptions& options) -> Result<ResumableRun::Part> {
        const Market market(part);
        Result<ResumableRun> next = ResumableRun::create(blueprint, market, resumed);
        if (!next) return std::unexpected(next.error());
        SnapshotSource source(part);
        return std::move(*next).drive(account, source, options);
    };
    const std::size_t warm_up = std::min(run.warm_up, bars.size());
    if (warm_up == 0) return drive(bars, run.resumed, {.closeout = run.closeout});
    // The second part resumes from the state of this one, wallet included, and it alone gets the
    // closeout. With 300 bars and a warm-up of 500, all 300 are taken in here, and the second part
    // runs without bars.
    const Result<ResumableRun::Part> warmed = drive(bars.first(warm_up), run.resumed, {.trades = false});
    if (!warmed) return warmed;
    return drive(bars.subspan(warm_up), &warmed->state, {.closeout = run.closeout});
}

}  // namespace torvex
