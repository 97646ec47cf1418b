/*
 * Looks through the prices of bars for what is missing, impossible or out of line, and words a
 * doubt for it. `doubts_about_prices` goes over the rows once for gaps, odd opens and jumps, with
 * the last close of each series kept in `SeriesMemory`, and leaves closes and order to helpers
 * that look at a sample. The helpers collect candles or counts, and the functions below them hold
 * the thresholds and the texts, so that these can also be used without snapshots.
 */
#include "evaluation/price_doubts.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "evaluation/series_memory.h"
#include "wallet/opening.h"

namespace torvex {
namespace {

// How far prices have gone, as a logarithm: a half and the double are alike.
double range_of(std::span<const Candle> bars) {
    double lowest = std::numeric_limits<double>::infinity(), highest = 0.0;
    for (const Candle& bar : bars) {
        // `fmin` and `fmax` pass over NaN. Where no bar has a price, the result is minus infinity,
        // which `is_calm` turns down.
        lowest = std::fmin(lowest, std::fmin(bar.low, bar.close));
        highest = std::fmax(highest, std::fmax(bar.high, bar.close));
    }
    return std::log(highest / lowest);
}

// The last bars of a series before a row, or the first from there on.
std::vector<Candle> bars_before(std::span<const Snapshot> bars, std::size_t row, const Selector& series) {
    std::vector<Candle> found;
    while (row > 0 && found.size() < kAroundSplit) {
        const Atom* atom = bars[--row].find(series);
        if (atom && atom->has_price()) found.push_back(*atom->candle);
    }
    // They were gathered from the newest back, but `doubts_about_jump` takes `back()` for the last
    // close before the jump.
    std::ranges::reverse(found);
    return found;
}
// The row itself is taken in, so that `front()` is the bar that has jumped. Near the end of the
// bars fewer than `kAroundSplit` are found, and then no split is told.
std::vector<Candle> bars_from(std::span<const Snapshot> bars, std::size_t row, const Selector& series) {
    std::vector<Candle> found;
    for (; row < bars.size() && found.size() < kAroundSplit; ++row) {
        const Atom* atom = bars[row].find(series);
        if (atom && atom->has_price()) found.push_back(*atom->candle);
    }
    return found;
}

Doubts adjusted_closes(std::span<const Snapshot> bars) {
    // Of 1000 bars the step is 4, and 250 rows are looked at; up to 255 bars, all are.
    const std::size_t step = 1 + bars.size() / 256;  // there are many if any, so that some bars tell
    std::size_t looked_at = 0;
    std::map<Symbol, std::size_t> outside;
    for (std::size_t bar = 0; bar < bars.size(); bar += step, ++looked_at) {
        for (const auto& [symbol, stream, atom] : bars[bar].entries()) {
            // The streams of a symbol are counted together, and entries without a symbol are left
            // out.
            if (symbol && atom.candle && !spans(*atom.candle, atom.candle->close)) ++outside[*symbol];
        }
    }
    for (const auto& [symbol, closes] : outside) {
        Doubts told = doubts_about_closes(closes, looked_at, symbol.str());
        if (!told.empty()) return told;
    }
    return {};
}

// One series tells for all. Where the bars have times, those say more.
Doubts swapped_prices(std::span<const Snapshot> bars) {
    if (bars.empty() || bars.front().size() == 0) return {};
    const Snapshot::Entry& first = bars.front().entries().front();
    const Selector series{first.symbol, first.stream};
    std::vector<Candle> candles;
    std::optional<Timestamp> last;
    for (const Snapshot& bar : bars.first(std::min(bars.size(), kTellingBars))) {
        const Atom* atom = bar.find(series);
        if (!atom || !atom->has_price()) continue;
        // Equal times pass. A bar without a time is not compared, nor is the one after it.
        if (last && atom->time && *atom->time < *last) return {};
        last = atom->time;
        candles.push_back(*atom->candle);
    }
    return doubts_about_order(candles);
}

struct LastClose {
    Selector series;
    // With NaN both comparisons in `jumps` are false, so the first bar of a series is no jump. The
    // same holds for a bar that follows a close of NaN.
    double close = std::numeric_limits<double>::quiet_NaN();
};

}  // namespace

Doubts doubts_about_prices(std::span<const Snapshot> bars) {
    Doubts gap, slip, split;
    SeriesMemory<LastClose> last;
    for (std::size_t row = 0; row < bars.size(); ++row) {
        for (const Snapshot::Entry& entry : bars[row].entries()) {
            if (!entry.atom.has_price()) continue;
            const Candle& candle = *entry.atom.candle;
            const auto place = [&] { return place_of(row, entry.symbol); };
            if (const char* price = gap_in(candle); price && gap.empty())
                gap = {doubt_about_gap(price, place())};
            if (slip.empty() && !spans(candle, candle.open)) slip = {doubt_about_open(candle, place())};
            auto& [series, close] = last.of(entry);
            // The exchange comes first in the condition, so that the close moves on with each
            // priced bar. `split` stays empty where a jump turns out to be no split, and later
            // jumps are then still looked at.
            if (jumps(std::exchange(close, candle.close), candle.open) && split.empty()) {
                split =
                    doubts_about_jump(bars_before(bars, row, series), bars_from(bars, row, series), place());
            }
        }
    }
    Doubts all;
    for (const Doubts& told : {gap, slip, adjusted_closes(bars), split, swapped_prices(bars)})
        all.insert(all.end(), told.begin(), told.end());
    return all;
}

std::optional<Gap> find_gap(std::span<const Snapshot> bars, const SeriesSet& read) {
    for (std::size_t bar = 0; bar < bars.size(); ++bar) {
        for (const auto& [symbol, stream, atom] : bars[bar].entries()) {
            const char* price = atom.candle ? gap_in(*atom.candle) : nullptr;
            // An entry without a symbol can't be looked up in `read`, so its gap counts.
            if (!price || (symbol && !read.reads(*symbol))) continue;
            return Gap{bar, doubt_about_gap(price, place_of(bar, symbol))};
        }
    }
    return std::nullopt;
}

const char* find_gap(const Candle& candle) {
    if (!candle.has_price()) return nullptr;
    // Where several prices are missing, the first in this order is named. `gap_in` comes here on a
    // sum that is NaN, which opposite infinities give too; then the result is null.
    if (std::isnan(candle.close)) return "close";
    if (std::isnan(candle.open)) return "open";
    if (std::isnan(candle.high)) return "high";
    return std::isnan(candle.low) ? "low" : nullptr;
}

std::string doubt_about_gap(std::string_view price, std::string_view place) {
    return fill(
        "{} has prices, but its {} is NaN: whatever reads that has no value as long as it looks back on it. Mend "
        "such bars, or drop them",
        place, price);
}

std::string doubt_about_open(const Candle& candle, std::string_view place) {
    return fill(
        "{} opens at {}, but trades from {} to {}: such an open counts as none, and orders that wait for it are refused. "
        "Mend such bars, or drop them",
        place, candle.open, candle.low, candle.high);
}

Doubts doubts_about_closes(std::size_t outside, std::size_t bars, std::string_view symbol) {
    constexpr std::size_t few = 5;
    // At least 5, and at least one in 50: 5 of 250 are told, 5 of 251 are not.
    if (outside < few || 50 * outside < bars) return {};
    return {fill(
        "closes{} lie outside of the high and the low of their bars, {} of {} that were looked at, as adjusted ones do "
        "beside other prices that are not: orders fill at one kind, and are judged by the other. Adjust all four, or none",
        symbol.empty() ? "" : fill(" of {}", symbol), outside, bars)};
}

Doubts doubts_about_order(std::span<const Candle> bars) {
    constexpr std::size_t enough = 100;  // of bars without any order a half do so
    std::size_t backwards = 0;
    for (std::size_t i = 1; i < bars.size(); ++i) {
        // Bars of 10 to 11 and then 11 to 12, given newest first, put the close of 11 right at the
        // open of 11 before it, while the open of 10 is 17% off the close of 12: that counts as
        // backwards. A NaN makes the comparison false and doesn't count.
        backwards += std::fabs(bars[i].close / bars[i - 1].open - 1.0) <
                     std::fabs(bars[i].open / bars[i - 1].close - 1.0);
    }
    // Two thirds are needed: of 100 bars, 67.
    if (bars.size() < enough || 3 * backwards < 2 * bars.size()) return {};
    return {
        "the bars close where the one before them has opened, as if time went back: the newest come first, or open and close are "
        "swapped. `Candle` takes open, high, low, close and volume, in this order"};
}

Doubts doubts_about_jump(std::span<const Candle> before, std::span<const Candle> after,
                         std::string_view place) {
    if (before.size() < kAroundSplit || after.size() < kAroundSplit) return {};
    constexpr double overnight = 0.04;
    const double close = before.back().close, open = opening(after.front());
    // The larger of the two quotients treats falls and rises alike. From 100 to 50.5 the ratio is
    // 1.98 and the whole number 2, which is 1% off and passes; from 100 to 55 it is 1.82, 9% off,
    // and does not. A price of zero or NaN gives a ratio that isn't finite, and ends below.
    const double ratio = std::fmax(open / close, close / open), whole = std::round(ratio);
    // Who has closes alone can't tell a night from a day, in which a coin may well lose half.
    const auto has_range = [](const Candle& bar) { return bar.low < bar.high; };
    const double least = std::ranges::any_of(after, has_range) ? 2.0 : 3.0;
    if (!std::isfinite(ratio) || whole < least || std::fabs(ratio / whole - 1.0) > overnight) return {};
    // A crash comes with other wild days. And a price that stands still is quoted in steps as large as itself.
    const auto is_calm = [&](std::span<const Candle> bars) {
        // The highest price may be less than the cube root of the jump times the lowest: 1.26
        // times for a jump of 2, 2.15 times for one of 10. Each side is measured by itself, so the
        // jump doesn't add to its own range.
        const double range = range_of(bars);
        return 0.0 < range && 3.0 * range < std::log(whole);
    };
    if (!is_calm(before) || !is_calm(after)) return {};
    // After a fall from 100 to 50 the earlier prices are to be divided by 2; after a rise from 10
    // to 30, multiplied by 3.
    const bool has_fallen = open < close;
    return {fill(
        "{} opens at {} after a close of {}, and stays there, as prices do after a split which nobody has adjusted: a run takes "
        "that for a {}. {} all earlier prices by {}",
        place, open, close, has_fallen ? "loss" : "gain", has_fallen ? "Divide" : "Multiply", whole)};
}

}  // namespace torvex
