// The bars that a provider gave, column by column, as they become a frame. NaN stands for what a bar lacks.
#pragma once

#include <algorithm>
#include <functional>
#include <limits>
#include <ranges>
#include <span>
#include <string_view>
#include <vector>

#include "market/candle.h"
#include "sources/wanted.h"

namespace torvex {

inline constexpr double kMissing = std::numeric_limits<double>::quiet_NaN();

struct Series {
    struct Column {
        std::string_view name;
        std::vector<double> values;
    };

    std::vector<std::int64_t> times;  // when each bar opened, in milliseconds since 1970
    std::vector<Candle> candles;      // one for each bar, or none at all where the provider gave no prices
    std::vector<Column> columns;
    std::vector<std::string> doubts{};  // what is missing in the middle, each a sentence to the caller
};

// A bar as it is read from one row of an answer, with the provider's further values.
struct BarRow {
    std::int64_t time;
    Candle candle;
    std::array<double, 4> further = {};
};

// Puts what a provider sent in the order of time, and leaves each time once, as it was sent last.
template <class Row>
void settle(std::vector<Row>& rows, std::int64_t Row::*time) {
    if (std::ranges::adjacent_find(rows, std::greater_equal(), time) == rows.end()) return;  // as it mostly is
    std::ranges::stable_sort(rows, {}, time);
    const auto repeated = std::ranges::unique(rows | std::views::reverse, {}, time);
    rows.erase(rows.begin(), repeated.begin().base());
}

// The bars that are wanted out of all that a provider sent, in any order. `names` says what the first of their
// further values are.
Series series_of(std::vector<BarRow> rows, const Wanted& wanted, std::span<const std::string_view> names);

}  // namespace torvex
