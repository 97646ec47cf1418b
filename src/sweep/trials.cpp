#include "sweep/trials.h"

#include <mutex>

#include "base/text.h"
#include "evaluation/run_watch.h"
#include "spec/document/root.h"

namespace torvex {
namespace {

// A member that lacks a symbol would tell of no trade, and count in the panel's mean all the same.
Status check_member(const StrategyDocument& document, const PanelMember& member) {
    const std::set<std::string> missing = missing_symbols(document.trades(), member.market);
    if (missing.empty()) return {};
    const std::set<std::string> carried = carried_symbols(member.market);
    return refuse(fill(
        "panel member `{}` has no bars for `{}` — that member's stream carries {}. A named symbol absent from "
        "a stream reads `None` on every bar, so this member would report a flat zero-trade backtest and still "
        "count toward the pooled mean. Either give each member a document rooted on its own series (the CLI's "
        "`--pooled` substitutes the member per row) or use a sole-atom `root:` that reads whatever the bar "
        "carries",
        member.name, joined(missing, "`, `"),
        carried.empty() ? "nothing" : "`" + joined(carried, "`, `") + "`"));
}

// The document for this thread alone: all threads would count their references to one. A copy lasts until the thread is
// asked for that of another document, whose place in memory can't be taken as long as it is remembered.
const Json& copy_for_thread(const Json& document) {
    static thread_local Json known, copy;
    if (!known.object() || known.object() != document.object()) {
        known = document;
        copy = document.unshared();
    }
    return copy;
}

// Notes before each bar what spread and slippage have taken so far.
class SlippageLog final : public BarSource {
public:
    SlippageLog(std::span<const Snapshot> bars, const Wallet& account, std::vector<double>& taken)
        : bars_(bars), account_(account), taken_(taken) {}

    BarsAhead next() override {
        const BarsAhead bars = bars_.next();
        if (!bars.empty()) taken_.push_back(account_.slippage_cost());
        return bars;
    }
    std::size_t size() const override { return bars_.size(); }

private:
    SnapshotSource bars_;
    const Wallet& account_;
    std::vector<double>& taken_;
};

Result<RunReport> run_with_log(const StrategyDocument& document, const Market& market,
                               const AccountSettings& settings, const std::atomic<bool>& stop,
                               std::vector<double>& slippage) {
    Result<PaperWallet> account = settings.open(market);
    if (!account) return std::unexpected(std::move(account.error()));
    SlippageLog bars(market.bars(), *account, slippage);
    Result<RunReport> report = run_document(document, market, *account, bars, {.stop = &stop});
    if (report) slippage.push_back(report->slippage_cost);
    return report;
}

}  // namespace

std::vector<std::string> Trials::names() const {
    std::vector<std::string> names;
    if (!is_panel) return names;
    for (const PanelMember& member : members) names.push_back(member.name);
    return names;
}

std::vector<Params> Trials::keys() const {
    std::vector<Params> keys;
    if (!is_panel) return keys;
    for (std::size_t member = 0; member < members.size(); ++member) keys.push_back(key_of(member));
    return keys;
}
Params Trials::key_of(std::size_t member) const {
    return panel_axis ? Params{{*panel_axis, members[member].key}} : Params();
}

Result<StrategyDocument> Trials::document_of(const Pair& pair) const {
    Params params = key_of(pair.member);
    params.merge(grid.params(pair.point));  // only what the key leaves open
    Result<StrategyDocument> strategy = StrategyDocument::read(copy_for_thread(document), kind, params);
    if (!strategy) return strategy;
    const PanelMember& on = members[pair.member];
    const Status status = is_panel ? check_member(*strategy, on) : check_symbols(*strategy, on.market);
    if (!status) return std::unexpected(status.error());
    return strategy;
}

Result<RunReport> Trials::run(const Pair& pair, const std::atomic<bool>& stop,
                              std::vector<double>* slippage) const {
    const PanelMember& on = members[pair.member];
    const Result<StrategyDocument> strategy = document_of(pair);
    if (!strategy) return std::unexpected(strategy.error());
    Result<RunReport> report = slippage ? run_with_log(*strategy, on.market, account, stop, *slippage)
                                        : run_document(*strategy, on.market, account, stop);
    if (!report) return refuse(report.error().text_above_tags());
    return report;
}

Result<Doubts> Trials::doubts_about(const Pair& pair, const std::atomic<bool>& stop) const {
    const Market& market = members[pair.member].market;
    const Result<StrategyDocument> document = document_of(pair);
    if (!document) return std::unexpected(document.error());
    Result<PaperWallet> wallet = account.open(market);
    if (!wallet) return std::unexpected(wallet.error());
    RunWatch watch;
    DriveOptions options;
    options.stop = &stop;
    options.on_start = [&](const Strategy& strategy) { watch.begin({strategy, market, *wallet, &*wallet}); };
    options.on_end = [&](const Strategy& strategy) { watch.end(strategy); };
    SnapshotSource bars(market.bars());
    const Result<RunReport> report = run_document(*document, market, *wallet, bars, options);
    if (!report) return std::unexpected(report.error());
    return watch.judge(*report, closes_of(market.bars()), market.bars());
}

Result<std::unique_ptr<Strategy>> Trials::begin(const Pair& pair, const Snapshot& opening) const {
    const Result<StrategyDocument> document = document_of(pair);
    if (!document) return std::unexpected(document.error());
    auto strategy = document->build(members[pair.member].market.columns(), account.cash);
    if (!strategy) return refuse(strategy.error().text_above_tags());
    (*strategy)->update(opening);
    return strategy;
}

SearchStatus Trials::each(std::size_t count, const std::function<Pair(std::size_t)>& pair_at,
                          const std::function<Status(const Pair&)>& work, const std::atomic<bool>& stop) const {
    struct Refused {};
    std::mutex mutex;
    std::size_t first = count;
    SearchStatus status;
    const auto attempt = [&](std::size_t i) {
        const Pair pair = pair_at(i);
        Status worked = work(pair);
        if (worked) return;
        const std::lock_guard lock(mutex);
        if (i < first) {
            first = i;
            status = std::unexpected(SearchRefusal(std::move(worked.error()), pair.point));
        }
        throw Refused();
    };
    // Threads take their work in its order: what comes before the one that ends the loop is done, or on its way.
    try {
        parallel_for(count, stop, attempt, most_threads);
    } catch (const Refused&) {
    }
    return status;
}

SearchStatus Trials::each(const std::function<Status(const Pair&)>& work, const std::atomic<bool>& stop) const {
    const auto pair_at = [&](std::size_t i) { return Pair{i / members.size(), i % members.size()}; };
    return each(grid.size() * members.size(), pair_at, work, stop);
}

}  // namespace torvex
