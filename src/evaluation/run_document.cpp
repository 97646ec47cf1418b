#include "evaluation/run_document.h"

#include "base/lent.h"
#include "base/text.h"
#include "strategies/rule_facts.h"

namespace torvex {

std::set<std::string> missing_symbols(std::set<std::string> symbols, const Market& market) {
    for (const Market::Series& series : market.series()) symbols.erase(series.symbol.str());
    return symbols;
}

std::set<std::string> carried_symbols(const Market& market) {
    std::set<std::string> carried;
    for (const Market::Series& series : market.series()) carried.insert(series.symbol.str());
    return carried;
}

Status check_symbols(std::string_view word, std::set<std::string> trades, const Market& market) {
    const std::set<std::string> missing = missing_symbols(std::move(trades), market);
    if (missing.empty()) return {};

    const std::set<std::string> carried = carried_symbols(market);
    const auto listed = [](const auto& symbols) { return "`" + joined(symbols, "`, `") + "`"; };
    const bool is_one = missing.size() == 1;
    return refuse(fill(
        "the {} trades {} {}, which {} not in the input at all — the stream carries {}.\n\n"
        "Nothing would ever resolve for {}, so the run would report a full set of metrics over zero fills "
        "rather than an error. Check for a typo or a case mismatch against the series you passed, and note the "
        "match is exact.\n\n"
        "A symbol that is merely absent from *some* bars — a shorter history, a delisting, a holiday — is fine "
        "and does not reach this: the strategy reads `None` on those bars and does not advance.",
        word, is_one ? "symbol" : "symbols", listed(missing), is_one ? "is" : "are",
        carried.empty() ? "no symbols at all" : listed(carried), listed(missing)));
}

std::vector<NamedSeries> named_series(const SeriesSet& series) {
    std::vector<NamedSeries> named;
    for (Selector& selector : series.selectors()) {
        std::vector<std::string> parts;
        if (selector.symbol) parts.push_back(in_quotes(selector.symbol->str()));
        if (selector.stream) parts.push_back(fill("stream={}", in_quotes(selector.stream->str())));
        if (!parts.empty()) named.push_back({std::move(selector), fill("`pick({})`", joined(parts, ", "))});
    }
    return named;
}

Status expect_series(const Strategy& strategy, const Market& market) {
    const std::set<std::string> carried = carried_symbols(market);
    std::vector<NamedSeries> named;
    each_rule(strategy, [&](const RuleFacts& rule) {
        for (NamedSeries& series : named_series(rule.shape.series)) {
            const auto& [symbol, stream] = series.selector;
            if (stream || !carried.contains(symbol->str())) named.push_back(std::move(series));
        }
    });
    return expect_series("strategy", std::move(named), market.bars());
}

Result<RunReport> run_document(const StrategyDocument& document, const Market& market, Wallet& account,
                               BarSource& bars, const DriveOptions& options) {
    const Result<std::unique_ptr<Strategy>> strategy =
        document.build(lent(*market.columns()), account.equity());
    if (!strategy) return std::unexpected(strategy.error());
    (*strategy)->keep_only_what_is_read();
    return drive(**strategy, bars, account, options);
}

Result<RunReport> run_document(const StrategyDocument& document, const Market& market,
                               const AccountSettings& settings, const std::atomic<bool>& stop) {
    Result<PaperWallet> account = settings.open(market);
    if (!account) return std::unexpected(std::move(account.error()));
    const Result<std::unique_ptr<Strategy>> strategy =
        document.build(lent(*market.columns()), account->equity(), {market.known(), stop});
    if (!strategy) return std::unexpected(strategy.error());
    (*strategy)->keep_only_what_is_read();
    SnapshotSource bars(market.bars(), market.known() ? market.known()->bars() : BarsAhead());
    return drive(**strategy, bars, *account, {.stop = &stop});
}

}  // namespace torvex
