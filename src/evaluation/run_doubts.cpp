#include "evaluation/run_doubts.h"

#include <algorithm>
#include <cctype>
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
bool lies_within(std::int64_t time, const Snapshot::Entry& bar) {
    if (!bar.stream) return false;
    const Result<Frequency> cadence = Frequency::from_str(bar.stream->str());
    const std::int64_t passed = time - bar.atom.time->milliseconds;
    return cadence && 0 < passed && passed < static_cast<std::int64_t>(cadence->seconds() * 1000);
}

// Days that are built of hours are counted, and not read from a clock: where an hour is missing, all later ones are shifted.
Doubts shifted_days(const BegunRun& run) {
    constexpr std::int64_t day = 24 * 60 * 60 * 1000;
    std::set<std::int64_t> built_of;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (rule.shape.built_of > 1) built_of.insert(static_cast<std::int64_t>(rule.shape.built_of));
    });
    if (built_of.empty()) return {};
    const auto each_step = [&](auto action) {
        std::optional<Timestamp> last;
        for (const Snapshot& bar : run.market.bars()) {
            const Atom* timed = bar.timed_atom();
            if (!timed) continue;
            if (last && last < timed->time) action(*last, timed->time->milliseconds - last->milliseconds);
            last = timed->time;
        }
    };
    std::int64_t step = day;
    each_step([&](Timestamp, std::int64_t passed) { step = std::min(step, passed); });
    if (day % step != 0 || !built_of.contains(day / step)) return {};
    std::optional<Timestamp> gap;
    each_step([&](Timestamp last, std::int64_t passed) {
        if (!gap && (passed - step) % day != 0) gap = last;
    });
    if (!gap) return {};
    return {fill(
        "days are built of {} bars, and after {} some are missing: all later ones begin at another hour. A series of days "
        "has none of that: `pick(symbol, freq=\"1d\")`, whose last value `latch` holds",
        day / step, gap->as_text())};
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
    unread_rules, misnamed_symbols, odd_costs,    odd_sizes,   odd_levels,    far_stops,
    vain_spreads, vain_comparisons, shifted_days, little_cash, parted_symbols};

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
        if (!last_bar || timed == bar.entries().end() || lies_within(*last_bar, *timed)) continue;
        if (timed->atom.time->milliseconds > *last_bar) return {};
        return {fill(
            "the state has seen the bars up to {}, and is given one of {}: it counts again, and may trade again. "
            "`state.last_bar` tells where to go on",
            Timestamp{*last_bar}.as_text(), timed->atom.time->as_text())};
    }
    return {};
}

}  // namespace torvex
