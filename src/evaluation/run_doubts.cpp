#include "evaluation/run_doubts.h"

#include <algorithm>
#include <cctype>

#include "base/text.h"
#include "evaluation/rule_doubts.h"
#include "evaluation/run_document.h"
#include "market/frequency.h"
#include "strategies/rule_facts.h"

namespace torvex {
namespace {

using Names = std::vector<std::string>;
std::string listed(const Names& symbols) { return "`" + joined(symbols, "`, `") + "`"; }

bool have_times(const BegunRun& run) { return carried_beside_prices(run.market.bars()) & kReadsTime; }

Doubts unread_rules(const BegunRun& run) {
    std::uint8_t reads = 0;
    each_rule(run.strategy, [&](const RuleFacts& rule) { reads |= rule.shape.reads_more; });
    if (reads == 0) return {};
    return doubts_about_reader("a rule of this strategy", reads & ~carried_beside_prices(run.market.bars()));
}

// A wallet can have costs for more symbols than a run has. It is odd where the run trades some that they leave out.
Doubts misnamed_costs(const BegunRun& run) {
    if (!run.wallet) return {};
    const SymbolTable<TradingCosts>& costs = run.wallet->costs();
    const std::span<const Market::Series> series = run.market.series();
    Names without_bars, free;
    for (const auto& [symbol, model] : costs) {
        if (!std::ranges::count(series, symbol, &Market::Series::symbol)) without_bars.push_back(symbol.str());
    }
    for (const Market::Series& carried : series) {
        const bool is_free = run.strategy.trades(carried.symbol) && !costs.find(carried.symbol);
        if (is_free) free.push_back(carried.symbol.str());
    }
    if (without_bars.empty() || free.empty()) return {};
    return {
        fill("the wallet has costs for {}, which the bars never carry, and none for {}: that trades for free",
             listed(without_bars), listed(free))};
}

// A symbol without its signs and capitals: BTC-USD and btcusd are alike.
std::string letters_of(const std::string& symbol) {
    std::string letters = lower_case(symbol);
    std::erase_if(letters, [](unsigned char letter) { return letter < 0x80 && !std::isalnum(letter); });
    return letters;
}

// A universe may list more than the bars have, such as what begins later. It is odd where they carry the same name in
// another spelling, and nobody asks for that.
Doubts misnamed_symbols(const BegunRun& run) {
    constexpr std::size_t some = 20;  // a single day may lack one
    if (run.market.bars().size() < some) return {};
    std::set<std::string> named, read;
    for (const NamedSeries& series : named_series(run.strategy.shape().series)) {
        if (series.selector.symbol) named.insert(series.selector.symbol->str());
    }
    const std::set<std::string> absent = missing_symbols(named, run.market);
    if (absent.empty()) return {};
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        for (const Market::Series& carried : run.market.series()) {
            if (rule.shape.series.reads(carried.symbol)) read.insert(carried.symbol.str());
        }
    });
    for (const std::string& symbol : carried_symbols(run.market)) {
        if (named.contains(symbol) || read.contains(symbol)) continue;
        const auto meant = std::ranges::find(absent, letters_of(symbol), letters_of);
        if (meant == absent.end()) continue;
        return {fill(
            "the strategy lists `{}`, which the bars never carry, and leaves `{}` alone: names have to match exactly",
            *meant, symbol)};
    }
    return {};
}

// One percent of each trade is dear already.
Doubts commission_in_percent(const BegunRun& run) {
    if (!run.wallet) return {};
    constexpr double traded = 1e6, dear = 0.05;
    for (const auto& [symbol, model] : run.wallet->costs()) {
        const double share = model.commission.commission(traded, 1.0) / traded;
        if (share < dear) continue;
        return {fill("a commission takes {} % of each trade in {}: its rate is a fraction, and 0.1 % is 0.001",
                     100.0 * share, symbol.str())};
    }
    return {};
}

Doubts untimed_costs(const BegunRun& run) {
    if (!run.wallet || run.wallet->settings().bar_year_fraction) return {};
    const bool has_annual_rates = std::ranges::any_of(run.wallet->costs(), [](const auto& entry) {
        const CarryModel& carry = entry.second.carry;
        return std::holds_alternative<AnnualRate>(carry) || std::holds_alternative<CompositeCarry>(carry);
    });
    if (!has_annual_rates && run.wallet->settings().margin_rate == 0.0) return {};
    if (have_times(run)) return {};
    return {
        "the wallet charges by the year for what is held or borrowed, and the bars have no times: it charges nothing. "
        "The dates of a frame are not read. An `Atom` can have its time, and `PaperWallet(10_000.0, bar_freq=\"1d\")` knows how long each bar is"};
}

// A day's bar may come when the day has ended, after those of its hours.
bool spans(const Snapshot::Entry& bar, std::int64_t time) {
    if (!bar.stream) return false;
    const Result<Frequency> cadence = Frequency::from_str(bar.stream->str());
    const std::int64_t passed = time - bar.atom.time->milliseconds;
    return cadence && 0 < passed && passed < static_cast<std::int64_t>(cadence->seconds() * 1000);
}

constexpr Doubts (*kDoubts[])(const BegunRun&) = {unread_rules,  misnamed_symbols,      misnamed_costs,
                                                  untimed_costs, commission_in_percent, odd_sizes,
                                                  odd_levels,    vain_comparisons};

}  // namespace

Doubts doubts_about(const BegunRun& run) {
    Doubts doubts;
    for (const auto find : kDoubts) std::ranges::move(find(run), std::back_inserter(doubts));
    return doubts;
}

Doubts doubts_about_holdings(const Strategy& strategy, std::span<const Units> held) {
    Names traded;
    for (const auto& [symbol, units] : held) {
        if (strategy.trades(symbol)) traded.push_back(fill("{} {}", units, symbol.str()));
    }
    if (traded.empty()) return {};
    return {fill(
        "the account already holds {}, which this run trades: it buys beside that, and leaves to you what it buys. "
        "`run_resumable` goes on with what earlier runs have bought",
        joined(traded, ", "))};
}

std::uint8_t carried_beside_prices(std::span<const Snapshot> bars) {
    constexpr std::uint8_t all = kReadsTime | kReadsColumns;
    std::uint8_t carried = 0;
    for (auto bar = bars.begin(); bar != bars.end() && carried != all; ++bar) {
        for (const Snapshot::Entry& entry : bar->entries()) {
            if (entry.atom.time) carried |= kReadsTime;
            if (entry.atom.overlays) carried |= kReadsColumns;
        }
    }
    return carried;
}

Doubts doubts_about_reader(std::string_view reader, std::uint8_t lacks) {
    if (lacks == 0) return {};
    const char* part = lacks == kReadsTime      ? "the time"
                       : lacks == kReadsColumns ? "an overlay column"
                                                : "the time and an overlay column";
    return {fill(
        "{} reads {} of the bars, and they have none: it never has a value. An `Atom` can have it, which `update`, "
        "documents and portfolios take. The dates of a frame are not read",
        reader, part)};
}

Doubts doubts_about_seen(std::span<const Snapshot> bars, std::optional<std::int64_t> last_bar) {
    for (const Snapshot& bar : bars) {
        const auto timed = std::ranges::find_if(
            bar.entries(), [](const Snapshot::Entry& entry) { return entry.atom.time.has_value(); });
        if (!last_bar || timed == bar.entries().end() || spans(*timed, *last_bar)) continue;
        if (timed->atom.time->milliseconds > *last_bar) return {};
        return {fill(
            "the state has seen the bars up to {}, and is given one of {}: it counts again, and may trade again. "
            "`state.last_bar` tells where to go on",
            Timestamp{*last_bar}.as_text(), timed->atom.time->as_text())};
    }
    return {};
}

}  // namespace torvex
