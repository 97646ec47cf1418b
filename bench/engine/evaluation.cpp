// What it costs to run a document in parts, and thousands of times at once.
#include "base/parallel.h"
#include "evaluation/own_account.h"
#include "evaluation/run_document.h"
#include "market.h"
#include "montecarlo/reordered_market.h"

namespace torvex::bench {
namespace {

const std::atomic<bool> never = false;

StrategyDocument trend() {
    const Json text =
        Json::Object{{"ma_crossover", Json::Object{{"root", asset(0).str()}, {"fast", 20}, {"slow", 50}}}};
    return *StrategyDocument::read(text, DocumentKind::single, {});
}

void run_in_parts(const StrategyDocument& document, std::span<const Snapshot> bars, std::size_t parts) {
    std::optional<RunState> state;
    const std::size_t length = bars.size() / parts;
    for (std::size_t from = 0; from < bars.size(); from += length) {
        const OwnAccountRun run{.cash = 10'000.0, .resumed = state ? &*state : nullptr};
        state = run_on_own_account(document, bars.subspan(from, length), run)->state;
    }
}

const Comparisons evaluation([] {
    const StrategyDocument document = trend();
    const std::vector<Snapshot> bars = market(100'000, 1);
    compare(
        "a run in 100 parts, against one", 1.7, bars.size(), [&] { run_in_parts(document, bars, 100); },
        [&] { run_in_parts(document, bars, 1); });

    constexpr std::size_t reruns = 1000, length = 1000;
    const Market whole(std::span<const Snapshot>(bars).first(length));
    const ReorderedMarket reordered(whole.bars());
    std::vector<std::uint64_t> order(length);
    for (std::size_t i = 0; i < length; ++i) order[i] = i * 7 % length;
    const auto rerun = [&](std::size_t) {
        PaperWallet account(10'000.0);
        ReorderedBars source(reordered, order);
        keep(run_document(document, whole, account, source)->equity_curve.size());
    };
    compare_by_clock(
        "1,000 reruns on all cores, against one", kOnAllCores, reruns * length,
        [&] { parallel_for(reruns, never, rerun); },
        [&] {
            for (std::size_t i = 0; i < reruns; ++i) rerun(i);
        });
});

}  // namespace
}  // namespace torvex::bench
