#include "sources/fold.h"

#include <algorithm>
#include <ranges>

#include "sources/times.h"

namespace torvex {
namespace {

constexpr Candle kNoCandle = {kMissing, kMissing, kMissing, kMissing, kMissing};

// Adds to the bar that came last, or begins another.
template <class Part>
void put(std::vector<Part>& parts, const Part& next) {
    if (!parts.empty() && parts.back().bar == next.bar) {
        parts.back().take(next);
    } else {
        parts.push_back(next);
    }
}

// Leaves one part for each bar, in the order of time. Mostly they have come like that.
template <class Part>
void settle(std::vector<Part>& parts) {
    if (std::ranges::is_sorted(parts, {}, &Part::bar)) return;
    std::ranges::stable_sort(parts, {}, &Part::bar);
    std::vector<Part> settled;
    for (const Part& part : parts) put(settled, part);
    parts = std::move(settled);
}

template <class Part>
void add_bars(std::vector<std::int64_t>& bars, const std::vector<Part>& parts) {
    std::vector<std::int64_t> all;
    all.reserve(std::max(bars.size(), parts.size()));
    std::ranges::set_union(bars, parts | std::views::transform(&Part::bar), std::back_inserter(all));
    bars = std::move(all);
}

// What each bar has of a column, or `missing`.
template <class Part, class T>
std::vector<T> spread(const std::vector<Part>& parts, T Part::*value, const std::vector<std::int64_t>& bars,
                      T missing) {
    std::vector<T> values(bars.size(), missing);
    std::size_t at = 0;
    for (const Part& part : parts) {
        while (bars[at] != part.bar) ++at;
        values[at] = part.*value;
    }
    return values;
}

}  // namespace

void Fold::Sample::take(const Sample& next) {
    if (keep == Keep::sum) {
        value += next.value;
    } else if (next.time >= time) {
        value = next.value;
        time = next.time;
    }
}

Fold::Fold(Frequency interval, std::int64_t since, std::int64_t until,
           std::span<const std::string_view> columns)
    : interval_(interval), since_(since), until_(until), names_(columns), columns_(columns.size()) {}

void Fold::add(std::int64_t time, const Candle& candle) {
    if (is_wanted(time)) put(prices_, {bar_start(time, interval_), candle});
}

void Fold::add(std::int64_t time, std::size_t column, double value, Keep keep) {
    if (is_wanted(time)) put(columns_[column], {bar_start(time, interval_), time, value, keep});
}

Series Fold::finish() && {
    Series series;
    settle(prices_);
    add_bars(series.times, prices_);
    for (std::vector<Sample>& samples : columns_) {
        settle(samples);
        add_bars(series.times, samples);
    }
    if (!prices_.empty()) series.candles = spread(prices_, &Prices::candle, series.times, kNoCandle);
    for (std::size_t i = 0; i < names_.size(); ++i) {
        series.columns.push_back({names_[i], spread(columns_[i], &Sample::value, series.times, kMissing)});
        columns_[i] = {};
    }
    return series;
}

}  // namespace torvex
