#include "evaluation/run_doubts.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <set>

#include "base/text.h"
#include "evaluation/cost_doubts.h"
#include "evaluation/overlap.h"
#include "evaluation/rule_doubts.h"
#include "evaluation/run_document.h"
#include "market/frequency.h"
#include "strategies/basket.h"
#include "strategies/rule_facts.h"

namespace torvex {
namespace {

constexpr std::size_t kSomeBars = 20;  // fewer may lack a symbol

Doubts unread_rules(const BegunRun& run) {
    std::uint8_t reads = 0;
    each_rule(run.strategy, [&](const RuleFacts& rule) { reads |= rule.shape.reads_more; });
    if (reads == 0) return {};
    return doubts_about_reader("a rule of this strategy", reads & ~carried_beside_prices(run.market.bars()));
}

// A symbol without its signs and capitals: BTC-USD and btcusd are alike.
std::string letters_of(const std::string& symbol) {
    std::string letters = lower_case(symbol);
    std::erase_if(letters, [](unsigned char letter) { return letter < 0x80 && !std::isalnum(letter); });
    return letters;
}

// A universe may list more than the bars have, such as a whole market. It is odd where they carry the same name in another
// spelling, and nobody asks for that, or where only a few never come.
Doubts absent_symbols(const BegunRun& run) {
    if (run.market.bars().size() < kSomeBars) return {};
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
    std::map<std::string, std::string> by_letters;
    for (const std::string& symbol : absent) by_letters.emplace(letters_of(symbol), symbol);
    for (const std::string& symbol : carried_symbols(run.market)) {
        if (named.contains(symbol) || read.contains(symbol)) continue;
        const auto meant = by_letters.find(letters_of(symbol));
        if (meant == by_letters.end()) continue;
        return {fill(
            "the strategy lists `{}`, which the bars never carry, and leaves `{}` alone: names have to match exactly",
            meant->second, symbol)};
    }
    if (2 * absent.size() > named.size()) return {};
    const std::vector<std::string> first(absent.begin(),
                                         std::next(absent.begin(), std::min<std::size_t>(absent.size(), 5)));
    return {fill("the strategy lists `{}`{}, which the bars never carry: names have to match exactly",
                 joined(first, "`, `"),
                 absent.size() > first.size() ? fill(" and {} others", absent.size() - first.size()) : "")};
}

// What an account can hold of something so dear is lost in roundings.
Doubts little_cash(const BegunRun& run) {
    if (run.market.bars().empty()) return {};
    const double equity = run.account.equity();
    for (const Snapshot::Entry& entry : run.market.bars().front().entries()) {
        if (!entry.symbol || !entry.atom.candle || !run.strategy.trades(*entry.symbol)) continue;
        const double price = entry.atom.candle->close;
        if (!(price > 1e6 * equity)) continue;
        return {fill("a unit of {} costs {}, and the account has {}: what that buys is too little to count",
                     entry.symbol->str(), price, equity)};
    }
    return {};
}

// A day's bar may come when the day has ended, after those of its hours.
bool lies_within(Timestamp time, const Snapshot::Entry& bar) {
    if (!bar.stream) return false;
    const Result<Frequency> cadence = Frequency::from_str(bar.stream->str());
    const double passed = time_between(*bar.atom.time, time);
    return cadence && 0.0 < passed && passed < 1000.0 * static_cast<double>(cadence->seconds());
}

Doubts shifted_days(const BegunRun& run) {
    std::set<std::uint64_t> built_of;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (rule.shape.built_of > 1) built_of.insert(rule.shape.built_of);
    });
    if (built_of.empty()) return {};
    const std::vector<Timestamp> times = times_of(run.market.bars());
    for (const std::uint64_t bars : built_of) {
        Doubts told = doubts_about_days(bars, times);
        if (!told.empty()) return told;
    }
    return {};
}

// Coins whose days begin at midnight, and stocks whose days do so in New York.
Doubts parted_symbols(const BegunRun& run) {
    std::optional<std::pair<Symbol, Symbol>> parted;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (rule.basket && !parted) parted = parted_in(run.market.bars(), rule.basket->traded());
    });
    if (!parted) return {};
    return {fill(
        "`{}` and `{}` never share a bar, and a basket chooses among what has one: what it holds of one kind leaves no "
        "place to the other. Bars of one day belong together under one time, which `frame.index.normalize()` gives them. "
        "`measure_overlap` tells who shares bars",
        parted->first.str(), parted->second.str())};
}

constexpr Doubts (*kDoubts[])(const BegunRun&) = {
    unread_rules, absent_symbols,   odd_costs,        odd_sizes, odd_levels,   far_stops,   chasing_levels,
    vain_spreads, vain_comparisons, sizes_in_percent, odd_years, shifted_days, little_cash, parted_symbols};

}  // namespace

Doubts doubts_about(const BegunRun& run) {
    Doubts doubts;
    for (const auto find : kDoubts) std::ranges::move(find(run), std::back_inserter(doubts));
    return doubts;
}

Doubts doubts_about_holdings(const Strategy& strategy, std::span<const Units> held) {
    std::vector<std::string> traded;
    for (const auto& [symbol, units] : held) {
        if (strategy.trades(symbol)) traded.push_back(fill("{} {}", units, symbol.str()));
    }
    if (traded.empty()) return {};
    return {fill(
        "the account already holds {}, which this run trades: it buys beside that, and leaves to you what it buys. "
        "`run_resumable` goes on with what earlier runs have bought",
        joined(traded, ", "))};
}

std::vector<Timestamp> times_of(std::span<const Snapshot> bars) {
    std::vector<Timestamp> times;
    for (const Snapshot& bar : bars) {
        const Atom* timed = bar.timed_atom();
        if (timed && timed->time) times.push_back(*timed->time);
    }
    return times;
}

// They are counted, and not read from a clock: where an hour is missing, all later days are shifted.
Doubts doubts_about_days(std::uint64_t built_of, std::span<const Timestamp> times) {
    constexpr double day = 24 * 60 * 60 * 1000;
    const auto passed = [&](std::size_t i) { return time_between(times[i - 1], times[i]); };
    double step = day;
    for (std::size_t i = 1; i < times.size(); ++i) {
        if (passed(i) > 0.0) step = std::fmin(step, passed(i));
    }
    if (static_cast<double>(built_of) * step != day) return {};
    for (std::size_t i = 1; i < times.size(); ++i) {
        if (passed(i) <= 0.0 || std::fmod(passed(i) - step, day) == 0.0) continue;
        return {fill(
            "days are built of {} bars, and after {} some are missing: all later ones begin at another hour. A series of "
            "days has none of that: `pick(symbol, freq=\"1d\")`, whose last value `latch` holds",
            built_of, times[i - 1].as_text())};
    }
    return {};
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
    const bool lacks_time = lacks & kReadsTime;
    return {fill(
        "{} reads {} of the bars, and they have none: it never has a value. {}, which `update`, documents and portfolios take. "
        "{}",
        reader, part,
        lacks_time ? "`Atom(candle, time=int(date.timestamp() * 1000))` has its time" : "An `Atom` can have it",
        lacks_time ? "The dates of a frame are not read, and `every(21)` needs none"
                   : "A frame has prices alone")};
}

Doubts doubts_about_absent(const SeriesSet& read, std::span<const Snapshot> bars) {
    if (bars.size() < kSomeBars) return {};
    const Status found = expect_series("indicator", named_series(read), bars);
    return found ? Doubts() : Doubts{found.error().text()};
}

Doubts doubts_about_seen(std::span<const Snapshot> bars, std::optional<std::int64_t> last_bar) {
    for (const Snapshot& bar : bars) {
        const auto timed = std::ranges::find_if(
            bar.entries(), [](const Snapshot::Entry& entry) { return entry.atom.time.has_value(); });
        if (!last_bar || timed == bar.entries().end() || lies_within({*last_bar}, *timed)) continue;
        if (timed->atom.time->milliseconds > *last_bar) return {};
        return {fill(
            "the state has seen the bars up to {}, and is given one of {}: it counts again, and may trade again. "
            "`state.last_bar` tells where to go on",
            Timestamp{*last_bar}.as_text(), timed->atom.time->as_text())};
    }
    return {};
}

}  // namespace torvex
