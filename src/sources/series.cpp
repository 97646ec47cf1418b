/*
 * Drops the rows outside the span, then settles the rest by time and splits them into columns of
 * equal length.
 */
#include "sources/series.h"

namespace torvex {

Series series_of(std::vector<BarRow> rows, const Wanted& wanted, std::span<const std::string_view> names) {
    std::erase_if(rows, [&](const BarRow& row) { return !wanted.includes(row.time); });
    settle(rows, &BarRow::time);
    Series series;
    for (const std::string_view name : names) series.columns.push_back({name, {}});
    for (const BarRow& row : rows) {
        series.times.push_back(row.time);
        series.candles.push_back(row.candle);
        // `further` holds four values, so there may be at most four names.
        for (std::size_t i = 0; i < names.size(); ++i) series.columns[i].values.push_back(row.further[i]);
    }
    return series;
}

}  // namespace torvex
