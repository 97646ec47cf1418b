#include "sources/fold.h"

#include <algorithm>

#include "sources/times.h"

namespace torvex {
namespace {

constexpr Candle kNoCandle = {kMissing, kMissing, kMissing, kMissing, kMissing};
constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::min();

}  // namespace

Fold::Fold(Frequency interval, std::int64_t since, std::int64_t until,
           std::span<const std::string_view> columns)
    : interval_(interval), since_(since), until_(until), names_(columns), columns_(columns.size()) {}

// Bars are mostly asked for in their order, so that the one asked for last is near the next.
std::size_t Fold::position_of(std::int64_t time) {
    const std::int64_t start = bar_start(time, interval_);
    const auto near = last_asked_;
    if (near != bars_.end() && near->first == start) return near->second;
    last_asked_ = bars_.try_emplace(near == bars_.end() ? near : std::next(near), start, bars_.size());
    if (bars_.size() > candles_.size()) {
        candles_.push_back(kNoCandle);
        for (auto& [values, times] : columns_) values.push_back(kMissing), times.push_back(kNever);
    }
    return last_asked_->second;
}

void Fold::add(std::int64_t time, const Candle& candle) {
    if (!is_wanted(time)) return;
    candles_[position_of(time)] = candle;
    has_candles_ = true;
}

void Fold::add(std::int64_t time, std::size_t column, double value, Keep keep) {
    if (!is_wanted(time)) return;
    const std::size_t position = position_of(time);
    double& kept = columns_[column].values[position];
    std::int64_t& latest = columns_[column].times[position];
    if (keep == Keep::sum && latest != kNever) {
        kept += value;
    } else if (time >= latest) {
        kept = value;
    }
    latest = std::max(latest, time);
}

Series Fold::finish() const {
    Series series;
    for (const std::string_view name : names_) series.columns.push_back({name, {}});
    for (const auto& [start, position] : bars_) {
        series.times.push_back(start);
        if (has_candles_) series.candles.push_back(candles_[position]);
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            series.columns[i].values.push_back(columns_[i].values[position]);
        }
    }
    return series;
}

}  // namespace torvex
