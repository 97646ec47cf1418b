#include "evaluation/run_document.h"

#include <algorithm>

#include "backtest/drive.h"
#include "base/text.h"

namespace torvex {
namespace {

class StoppableBars final : public BarSource {
public:
    StoppableBars(std::span<const Snapshot> bars, const std::atomic<bool>& stop) : bars_(bars), stop_(stop) {}

    const Snapshot* next() override {
        if (stop_.load(std::memory_order_relaxed)) throw Stopped("interrupted");
        return bars_.next();
    }
    std::size_t size() const override { return bars_.size(); }

private:
    SnapshotSource bars_;
    const std::atomic<bool>& stop_;
};

}  // namespace

Status check_symbols(const StrategyDocument& document, const Market& market) {
    std::set<std::string> missing = document.trades(), carried;
    for (const Market::Series& series : market.series()) missing.erase(series.symbol.str());
    if (missing.empty()) return {};
    for (const Market::Series& series : market.series()) carried.insert(series.symbol.str());

    const auto listed = [](const auto& symbols) { return "`" + joined(symbols, "`, `") + "`"; };
    const bool is_one = missing.size() == 1;
    return refuse(fill(
        "the document trades {} {}, which {} not in the input at all — the stream carries {}.\n\n"
        "Nothing would ever resolve for {}, so the run would report a full set of metrics over zero fills "
        "rather than an error. Check for a typo or a case mismatch against the series you passed, and note the "
        "match is exact.\n\n"
        "A symbol that is merely absent from *some* bars — a shorter history, a delisting, a holiday — is fine "
        "and does not reach this: the strategy reads `None` on those bars and does not advance.",
        is_one ? "symbol" : "symbols", listed(missing), is_one ? "is" : "are",
        carried.empty() ? "no symbols at all" : listed(carried), listed(missing)));
}

Result<RunReport> run_document(const StrategyDocument& document, const Market& market,
                               const AccountSettings& settings, const std::atomic<bool>& stop) {
    const Result<std::unique_ptr<Strategy>> strategy = document.build(market.columns(), settings.cash);
    if (!strategy) return std::unexpected(strategy.error());
    Result<PaperWallet> account = settings.open(market);
    if (!account) return std::unexpected(std::move(account.error()));
    StoppableBars bars(market.bars(), stop);
    return drive(**strategy, bars, *account);
}

}  // namespace torvex
