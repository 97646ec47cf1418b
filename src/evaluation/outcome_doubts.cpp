#include "evaluation/outcome_doubts.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/text.h"
#include "evaluation/level_doubts.h"
#include "evaluation/rule_doubts.h"
#include "evaluation/run_document.h"
#include "evaluation/year_doubts.h"
#include "metrics/positions.h"
#include "strategies/basket.h"

namespace torvex {
namespace {

bool has_price_of(const Snapshot& bar, const Symbol& symbol) {
    const Candle* candle = bar.bar_of(symbol);
    return candle && candle->has_price();
}

std::string written(const Selector& series) {
    return series.symbol ? series.symbol->str() : series.stream->str();
}

// Children of a portfolio begin together, so none trades before the youngest symbol of all is listed and known well enough.
Doubts wait_for_child(const EndedRun& run) {
    const Awaited* last = nullptr;
    std::size_t waited = run.bars.size() / 2;
    for (const Awaited& awaited : run.rules.awaited) {
        const PickedSeries series{awaited.series, false, true};
        std::size_t bar = 0;
        for (std::uint64_t left = awaited.bars; left > 0 && bar < run.bars.size(); ++bar) {
            left -= series.find(run.bars[bar]) != nullptr;
        }
        if (bar > std::max<std::uint64_t>(waited, awaited.bars)) waited = bar, last = &awaited;
    }
    if (!last) return {};
    return {fill(
        "nothing was traded on the first {} of {} bars: the children of a portfolio begin together, and `{}` waits for "
        "{} bars of {}. In a strategy of many symbols each begins on its own",
        waited, run.bars.size(), last->child, last->bars, written(last->series))};
}

Doubts long_wait(const EndedRun& run) {
    if (Doubts told = wait_for_child(run); !told.empty()) return told;
    const std::size_t bars = run.report.equity_curve.size();
    const std::uint64_t patience = run.rules.readiness.stable_bars();
    const bool did_nothing = run.report.fills.empty() && run.report.rejections.empty();
    // What looks back on a window has no value before that is full.
    const bool can_be_waived = run.rules.readiness.unstable_bars > 0;
    if (patience > bars && did_nothing) {
        return {fill(
            "nothing was traded: a rule of this strategy waits for {} bars until its start no longer shows, and there "
            "were {}{}",
            patience, bars, can_be_waived ? ". `unstable()` waives the wait" : "")};
    }
    if (patience <= bars / 2 || patience > bars) return {};
    return {fill(
        "nothing was traded on the first {} of {} bars: a rule of this strategy waits until its start no longer shows. "
        "Earlier bars fill the time{}",
        patience, bars, can_be_waived ? ", and `unstable()` waives the wait" : "")};
}

// What is worth nothing on a bar ruins the account, or halves it for that bar.
Doubts worthless(const EndedRun& run) {
    if (run.closes.lowest > 0.0 || run.report.fills.empty()) return {};
    constexpr const char* advice = "what is held of it is worth nothing then. Mend such bars, or drop them";
    if (run.bars.empty()) return {fill("a row has a close of {}: {}", run.closes.lowest, advice)};
    std::set<Symbol> traded;
    for (const auto& [bar, fill] : run.report.fills) traded.insert(fill.symbol);
    for (std::size_t bar = 0; bar < run.bars.size(); ++bar) {
        for (const Snapshot::Entry& entry : run.bars[bar].entries()) {
            const bool is_worthless = entry.symbol && entry.atom.candle && entry.atom.candle->close <= 0.0;
            if (!is_worthless || !traded.contains(*entry.symbol)) continue;
            return {fill("bar {} of {} has a close of {}: {}", bar, entry.symbol->str(),
                         entry.atom.candle->close, advice)};
        }
    }
    return {};
}

// How many days lie between two bars, or a year where they have no times.
double days_between(const Snapshot& first, const Snapshot& last) {
    const Atom *begin = first.timed_atom(), *end = last.timed_atom();
    if (!begin || !begin->time || !end || !end->time) return 365.0;
    return time_between(*begin->time, *end->time) / 86'400'000.0;
}

// On how many bars at the end a symbol has none, where that is no night, no weekend and no slow cadence: these are known by
// the gaps since it was listed.
std::size_t silence_of(const Symbol& symbol, std::span<const Snapshot> bars) {
    constexpr std::size_t month = 20;
    const auto quotes = [&](const Snapshot& bar) { return has_price_of(bar, symbol); };
    if (std::ranges::any_of(bars.last(std::min(bars.size(), month + 1)), quotes)) return 0;  // as most do
    std::size_t gap = 0, longest = 0;
    bool is_listed = false;
    for (const Snapshot& bar : bars) {
        const bool has_bar = quotes(bar);
        if (has_bar) longest = std::max(longest, gap);
        is_listed |= has_bar;
        gap = has_bar || !is_listed ? 0 : gap + 1;
    }
    if (gap <= std::max(month, 5 * longest)) return 0;
    // The file of a symbol may end a day early, which are 1440 minutes.
    return days_between(bars[bars.size() - gap - 1], bars.back()) < 7.0 ? 0 : gap;
}

// What is held and has no bar for long before the end.
Doubts stranded(const EndedRun& run) {
    Positions positions(run.report.open_positions);
    for (const BarFill& fill : run.report.fills) (void)positions.book(fill);
    std::vector<std::string> symbols;
    std::size_t silent = 0;
    for (const auto& [symbol, units] : positions.held()) {
        const std::size_t silence = silence_of(symbol, run.bars);
        if (silence == 0) continue;
        silent = symbols.empty() ? silence : std::min(silent, silence);
        symbols.push_back(symbol.str());
    }
    if (symbols.empty()) return {};
    const std::size_t others = symbols.size() - 1;
    const char* advice =
        "money stands still at the last price. Whatever was delisted has to be sold before, as by an exit that reads a "
        "column of the bars. A basket has no exits: there the score reads it, and ranks such a symbol out";
    if (others == 0)
        return {fill("{} has no bar in the last {}, and is held to the end: its {}", symbols.front(), silent,
                     advice)};
    return {fill("{} and {} {} have no bar in the last {}, and are held to the end: their {}", symbols.front(),
                 others, others == 1 ? "other" : "others", silent, advice)};
}

// The most symbols that a run has held or wanted at the same time.
std::size_t most_together(const RunReport& report) {
    std::map<std::uint64_t, std::set<Symbol>> on_bars;
    for (const auto& [bar, rejection] : report.rejections) {
        if (rejection.error == WalletError::insufficient_funds) on_bars[bar].insert(rejection.symbol);
    }
    for (const BarFill& fill : report.fills) on_bars[fill.bar];
    Positions positions(report.open_positions);
    std::size_t most = 0;
    auto next = report.fills.begin();
    for (auto& [bar, wanted] : on_bars) {
        for (; next != report.fills.end() && next->bar == bar; ++next) (void)positions.book(*next);
        for (const auto& [symbol, units] : positions.held()) wanted.insert(symbol);
        most = std::max(most, wanted.size());
    }
    return most;
}

// Costs alone make a purchase a little smaller. And equal parts for all are as they should be: one runs short of what another
// has gained.
Doubts short_of_cash(const EndedRun& run) {
    constexpr double small = 0.9, whole = 1.5, equal_parts = 1.1;
    std::size_t purchases = 0, cut = 0;
    double largest = 0.0;  // purchase, as a share of the account
    for (const auto& [bar, fill] : run.report.fills) {
        if (fill.side != Side::buy) continue;
        const double share = fill.requested_units * fill.price / run.report.equity_curve[bar];
        largest = std::max(largest, share);
        ++purchases;
        cut += fill.fill_ratio() < small;
    }
    // A signal that holds on asks again on each bar.
    std::map<Symbol, std::uint64_t> asked;
    for (const auto& [bar, rejection] : run.report.rejections) {
        if (rejection.error != WalletError::insufficient_funds) continue;
        const auto [last, is_first] = asked.emplace(rejection.symbol, bar);
        const bool is_new = is_first || bar > last->second + 1;
        last->second = bar;
        purchases += is_new;
        cut += is_new;
    }
    if (3 * cut <= purchases) return {};
    const std::size_t together = most_together(run.report);
    if (together < 2 || largest * static_cast<double>(together) <= equal_parts) return {};
    if (largest > whole) {
        if (run.rules.asked > whole) return {};  // a basket, of which more is known
        return {fill(
            "purchases ask for up to {} times the account, and {} of {} got less or nothing: a size is a fraction, and 10 % is "
            "0.1",
            std::round(10.0 * largest) / 10.0, cut, purchases)};
    }
    return {fill(
        "the cash was short for {} of {} purchases: the order of the symbols' names decides who gets it. A smaller "
        "size leaves some for all, such as 0.1 for ten symbols",
        cut, purchases)};
}

// A basket of both sides is one whole account long and another short.
Doubts short_of_room(const EndedRun& run) {
    constexpr double some = 1.1;
    if (run.rules.asked <= some) return {};
    return {fill(
        "a basket wants to hold {} times what the account may carry, and each of its orders was cut to fit. "
        "`PaperWallet(..., max_gross=2)` may carry twice its equity; a smaller size asks for less",
        std::round(10.0 * run.rules.asked) / 10.0)};
}

// Children that only hold on buy nothing with what rebalances give to them.
Doubts idle_children(const EndedRun& run) {
    constexpr double some = 0.1;
    if (!run.report.attribution || run.report.attribution->moved.empty() || run.report.ruin_bar) return {};
    const auto& [names, fills, equity, moved] = *run.report.attribution;
    struct Child {
        Positions held{};
        bool holds_on = true;
        std::uint64_t last_trade = 0;
    };
    std::vector<Child> children(names.size());
    for (const ChildFill& fill : fills) {
        Child& child = children[fill.child];
        (void)child.held.book({fill.bar, fill.fill});
        child.holds_on = child.holds_on && child.held.any_open();
        child.last_trade = fill.bar;
    }
    double idle = 0.0;
    for (std::size_t row = 0; row < children.size(); ++row) {
        const auto& [held, holds_on, last_trade] = children[row];
        if (!holds_on || !held.any_open()) return {};
        const double given = moved[moved.size() - names.size() + row] - moved[last_trade * names.size() + row];
        idle += std::fmax(given, 0.0);
    }
    const double share = idle / run.report.equity_curve.back();
    if (!(share > some)) return {};
    return {fill(
        "{} % of the account are idle cash: rebalances have given it to children that hold on to what they have, as "
        "`buy_and_hold` does. One with a `rebalance_on` of its own buys more for it",
        std::round(100.0 * share))};
}

Doubts tiny_moves(const EndedRun& run) {
    if (!run.rules.ignore_tiny || !sees_little(run.taken_for_equal, run.report.equity_curve.size())) return {};
    return {kTinyMoves};
}

// Without a size there are no trades, and without trades no other size.
Doubts lost_size(const EndedRun& run) {
    const std::set<Symbol>& symbols = run.rules.without_size;
    const std::size_t bars = run.report.equity_curve.size();
    Positions positions(run.report.open_positions);
    const BarFill* last = nullptr;
    for (const BarFill& fill : run.report.fills) {
        (void)positions.book(fill);
        if (symbols.contains(fill.fill.symbol)) last = &fill;
    }
    const auto is_of_them = [&](const Units& held) { return symbols.contains(held.symbol); };
    if (!last || last->bar > bars / 2 || std::ranges::any_of(positions.held(), is_of_them)) return {};
    return {fill(
        "{} was traded on bar {} of {} for the last time: its size goes by what the strategy has earned, and has been 0 "
        "since. So it stays, unless the rule gives a least one",
        last->fill.symbol.str(), last->bar, bars)};
}

Doubts no_volume(const EndedRun& run) {
    if (!run.rules.read_volume || run.closes.have_volume || run.report.equity_curve.empty()) return {};
    return {kNoVolume};
}

// An entry and an exit that hold together take turns, bar by bar, which is free as long as nobody has set costs.
Doubts disputed_positions(const EndedRun& run) {
    constexpr std::size_t some = 10;
    const auto& [symbol, exits] = run.rules.disputed;
    if (exits < some || 6 * exits < run.report.fills.size()) return {};
    return {fill(
        "{} positions in {} were closed while `enter` held on, and began anew a bar later: an entry and an exit that hold together "
        "take turns. An `enter` that wants `exit` not to hold waits for its end",
        exits, symbol)};
}

// Told where nothing else explains it. A few bars may well pass without a trade.
Doubts no_trade(const EndedRun& run) {
    constexpr std::size_t few = 20;
    const RunReport& report = run.report;
    const std::size_t bars = report.equity_curve.size();
    const bool have_children_traded = report.attribution && !report.attribution->fills.empty();
    const bool has_traded = !report.fills.empty() || have_children_traded;
    if (run.rules.were_doubted || bars < few || has_traded || report.ruin_bar) return {};
    if (report.rejections.empty()) {
        return {fill(
            "nothing was traded, nor ordered, on {} bars: no entry was ever true, or its size had no value then. A new high is "
            "a price above `rolling_max(20).lag()`: without `lag` the newest bar is in it",
            bars)};
    }
    const auto& [bar, rejection] = report.rejections.front();
    return {fill("nothing was traded: all {} orders were refused, the first on bar {} in {}: {}",
                 report.rejections.size(), bar, rejection.symbol.str(), text(rejection.error))};
}

constexpr Doubts (*kDoubts[])(const EndedRun&) = {
    long_wait,     worthless,      stranded,   short_of_cash, short_of_room, idle_children,
    passed_levels, passed_spreads, tiny_moves, no_volume,     lost_size,     disputed_positions};

}  // namespace

const char* const kTinyMoves =
    "the prices differ by less than a millionth on many bars, and a statistic takes them for equal there: so do `zscore`, "
    "`skewness`, `kurtosis`, `correlation`, `beta`, `linreg_r2` and `variance_ratio`. Prices that are multiplied by a "
    "million show it more";

const char* const kNoVolume =
    "the volume is read, and the bars have none: `mfi` then is 100, `obv` and `ad` stand still, and `vwap` and bars by "
    "volume have no value";

KnownRules known_rules(const BegunRun& run, const Doubts& told) {
    KnownRules known{.readiness = readiness_of(run.strategy),
                     .were_doubted = !told.empty(),
                     .has_odd_levels = !told.empty() && !odd_levels(run).empty()};
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        const bool is_level = rule.use == RuleFacts::Use::stop || rule.use == RuleFacts::Use::target;
        if (is_level && rule.constant && rule.left) {
            known.of_spreads.push_back({*rule.left, *rule.right, rule.use, rule.side, *rule.constant});
        }
        if (rule.child) {
            for (const NamedSeries& series : named_series(rule.shape.series)) {
                known.awaited.push_back({*rule.child, series.selector, rule.readiness.stable_bars()});
            }
        }
        known.read_volume |= rule.shape.reads_volume;
        known.ignore_tiny |= rule.shape.ignores_tiny;
    });
    return known;
}

void take_end(const Strategy& strategy, KnownRules& known) {
    each_rule(strategy, [&](const RuleFacts& rule) {
        if (rule.basket) known.asked = std::fmax(known.asked, rule.basket->asked());
        const Symbol* symbol = rule.symbol ? rule.symbol : rule.left;
        if (rule.position && rule.symbol && (*rule.position)->disputed > known.disputed.exits)
            known.disputed = {rule.symbol->str(), (*rule.position)->disputed};
        const bool goes_by_trades =
            rule.use == RuleFacts::Use::size && !rule.constant && !rule.shape.reads_input;
        if (goes_by_trades && symbol && rule.value == 0.0) known.without_size.insert(*symbol);
    });
}

Closes closes_of(std::span<const double> closes) {
    Closes found;
    for (const double close : closes) found.take(close);
    found.bars = closes.size();
    return found;
}
Closes closes_of(std::span<const Snapshot> bars) {
    Closes found;
    for (const Snapshot& bar : bars) {
        for (const Snapshot::Entry& entry : bar.entries()) {
            if (!entry.atom.candle) continue;
            found.take(entry.atom.candle->close);
            found.have_volume |= entry.atom.candle->volume != 0.0;
        }
    }
    found.bars = bars.size();
    found.bars_a_year = bars_a_year(bars);
    return found;
}

Doubts doubts_about(const EndedRun& run) {
    Doubts doubts;
    for (const auto find : kDoubts) std::ranges::move(find(run), std::back_inserter(doubts));
    return doubts.empty() ? no_trade(run) : doubts;
}

}  // namespace torvex
