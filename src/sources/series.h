// The bars that a provider gave, column by column, as they become a frame. NaN stands for what a bar lacks.
#pragma once

#include <limits>
#include <span>
#include <string_view>
#include <vector>

#include "market/candle.h"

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
};

// A bar as it is read from one row of an answer, with the provider's further values.
struct BarRow {
    std::int64_t time;
    Candle candle;
    std::array<double, 4> further = {};
};

// The columns of rows: `names` says what the first of the further values are.
Series columns_of(std::span<const BarRow> rows, std::span<const std::string_view> names);

}  // namespace torvex
