/*
 * Gathers candles and samples as they come and makes one series of them at the end. The `add`
 * methods drop what lies outside the span and note the bar each item belongs to; `finish` sorts,
 * removes repeats, sums the accruing column, and lines everything up on the union of all bars.
 */
#include "sources/fold.h"

#include <algorithm>
#include <ranges>

#include "sources/binance_family.h"

namespace torvex {
namespace {

constexpr Candle kNoCandle = {kMissing, kMissing, kMissing, kMissing, kMissing};

template <class Part>
void add_bars(std::vector<std::int64_t>& bars, const std::vector<Part>& parts) {
    // The union needs both sides sorted and free of repeats, which `settle` sees to beforehand.
    std::vector<std::int64_t> all;
    all.reserve(std::max(bars.size(), parts.size()));
    std::ranges::set_union(bars, parts | std::views::transform(&Part::bar), std::back_inserter(all));
    bars = std::move(all);
}

// What each bar has of a column, or `missing`.
template <class Part, class T>
std::vector<T> spread(const std::vector<Part>& parts, T Part::*value, const std::vector<std::int64_t>& bars,
                      T missing) {
    // One pass over both lists suffices, as both ascend. Each part's bar must be among `bars`, or
    // the search would run past the end; so `finish` collects the bars of all columns before it
    // spreads any.
    std::vector<T> values(bars.size(), missing);
    std::size_t at = 0;
    for (const Part& part : parts) {
        while (bars[at] != part.bar) ++at;
        values[at] = part.*value;
    }
    return values;
}

// Gives each sample the sum of its bar so far, so that the last one has the whole.
template <class Part>
void add_up(std::vector<Part>& samples) {
    // Values 1, 2, 3 in one bar become 1, 3, 6, and settling by bar then keeps the 6.
    for (std::size_t i = 1; i < samples.size(); ++i) {
        if (samples[i].bar == samples[i - 1].bar) samples[i].value += samples[i - 1].value;
    }
}

}  // namespace

BarFold::BarFold(Frequency interval, std::int64_t since, std::int64_t until,
                 std::span<const std::string_view> columns, std::string_view accruing)
    : interval_(interval), since_(since), until_(until) {
    for (const std::string_view name : columns) columns_.push_back({name, name == accruing, {}});
}

void BarFold::add(std::int64_t time, const Candle& candle) {
    if (is_wanted(time)) prices_.push_back({kline_start(time, interval_), candle});
}

void BarFold::add(std::int64_t time, std::size_t column, double value) {
    if (!is_wanted(time)) return;
    auto& [name, accrues, samples] = columns_[column];
    const Sample next{kline_start(time, interval_), time, value};
    // Accruing samples are all kept, because repeats are only recognised by their time in
    // `finish`. In other columns a later sample replaces its predecessor at once, which saves
    // memory.
    if (accrues || samples.empty() || samples.back().bar != next.bar) {
        samples.push_back(next);
    } else if (time >= samples.back().time) {
        samples.back() = next;
    }
}

Series BarFold::finish() && {
    Series series;
    settle(prices_, &Prices::bar);
    add_bars(series.times, prices_);
    for (auto& [name, accrues, samples] : columns_) {
        // By time first, so that repeats go before the sum is made; by bar only after it, leaving
        // the last sample of each.
        settle(samples, &Sample::time);
        if (accrues) add_up(samples);
        settle(samples, &Sample::bar);
        add_bars(series.times, samples);
    }
    if (!prices_.empty()) series.candles = spread(prices_, &Prices::candle, series.times, kNoCandle);
    for (auto& [name, accrues, samples] : columns_) {
        series.columns.push_back({name, spread(samples, &Sample::value, series.times, kMissing)});
    }
    return series;
}

}  // namespace torvex
