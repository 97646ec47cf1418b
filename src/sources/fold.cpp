#include "sources/fold.h"

#include <algorithm>
#include <ranges>

#include "sources/times.h"

namespace torvex {
namespace {

constexpr Candle kNoCandle = {kMissing, kMissing, kMissing, kMissing, kMissing};

// What a bar keeps of a part that it has and the next one.
constexpr auto keep_next = [](auto& kept, const auto& next) { kept = next; };
auto keeping(bool accrues) {
    return [accrues](auto& kept, const auto& next) {
        if (accrues) {
            kept.value += next.value;
        } else if (next.time >= kept.time) {
            kept = next;
        }
    };
}

// Adds to the bar that came last, or begins another.
template <class Part>
void put(std::vector<Part>& parts, const Part& next, auto keep) {
    if (!parts.empty() && parts.back().bar == next.bar) {
        keep(parts.back(), next);
    } else {
        parts.push_back(next);
    }
}

// Leaves one part for each bar, in the order of time. Mostly they have come like that.
template <class Part>
void settle(std::vector<Part>& parts, auto keep) {
    if (std::ranges::is_sorted(parts, {}, &Part::bar)) return;
    std::ranges::stable_sort(parts, {}, &Part::bar);
    std::vector<Part> settled;
    for (const Part& part : parts) put(settled, part, keep);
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

Fold::Fold(Frequency interval, std::int64_t since, std::int64_t until,
           std::span<const std::string_view> columns, std::string_view accruing)
    : interval_(interval), since_(since), until_(until) {
    for (const std::string_view name : columns) columns_.push_back({name, name == accruing, {}});
}

void Fold::add(std::int64_t time, const Candle& candle) {
    if (is_wanted(time)) put(prices_, {bar_start(time, interval_), candle}, keep_next);
}

void Fold::add(std::int64_t time, std::size_t column, double value) {
    if (!is_wanted(time)) return;
    auto& [name, accrues, samples] = columns_[column];
    put(samples, {bar_start(time, interval_), time, value}, keeping(accrues));
}

Series Fold::finish() && {
    Series series;
    settle(prices_, keep_next);
    add_bars(series.times, prices_);
    for (auto& [name, accrues, samples] : columns_) {
        settle(samples, keeping(accrues));
        add_bars(series.times, samples);
    }
    if (!prices_.empty()) series.candles = spread(prices_, &Prices::candle, series.times, kNoCandle);
    for (auto& [name, accrues, samples] : columns_) {
        series.columns.push_back({name, spread(samples, &Sample::value, series.times, kMissing)});
    }
    return series;
}

}  // namespace torvex
