#include "evaluation/run_doubts.h"

#include <algorithm>

#include "base/text.h"
#include "market/frequency.h"

namespace torvex {
namespace {

using Names = std::vector<std::string>;
std::string listed(const Names& symbols) { return "`" + joined(symbols, "`, `") + "`"; }

bool have_times(const BegunRun& run) { return carried_beside_prices(run.market.bars()) & kReadsTime; }

Doubts unread_rules(const BegunRun& run) {
    const std::uint8_t reads = run.strategy.shape().reads_more;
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
        "`bar_freq` tells it how long a bar is, as in `PaperWallet(10_000.0, bar_freq=\"1d\")`"};
}

// A day's bar may come when the day has ended, after those of its hours.
bool spans(const Snapshot::Entry& bar, std::int64_t time) {
    if (!bar.stream) return false;
    const Result<Frequency> cadence = Frequency::from_str(bar.stream->str());
    const std::int64_t passed = time - bar.atom.time->milliseconds;
    return cadence && 0 < passed && passed < static_cast<std::int64_t>(cadence->seconds() * 1000);
}

constexpr Doubts (*kDoubts[])(const BegunRun&) = {unread_rules, misnamed_costs, untimed_costs};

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
        "documents and portfolios take",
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

Doubts doubts_about_patience(std::uint64_t needed, std::size_t bars) {
    if (needed <= bars) return {};
    return {fill(
        "nothing was traded: a rule of this strategy waits for {} bars until its start no longer shows, and there "
        "were {}. `unstable()` waives the wait",
        needed, bars)};
}

}  // namespace torvex
