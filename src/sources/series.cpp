#include "sources/series.h"

namespace torvex {

Series columns_of(std::span<const BarRow> rows, std::span<const std::string_view> names) {
    Series series;
    for (const std::string_view name : names) series.columns.push_back({name, {}});
    for (const BarRow& row : rows) {
        series.times.push_back(row.time);
        series.candles.push_back(row.candle);
        for (std::size_t i = 0; i < names.size(); ++i) series.columns[i].values.push_back(row.further[i]);
    }
    return series;
}

}  // namespace torvex
