// Bars out of what was sampled at other times: candles, and values of single columns that come several times a
// bar or not at all. Everything may come in any order.
#pragma once

#include "market/frequency.h"
#include "sources/series.h"

namespace torvex {

class BarFold {
public:
    // Only what lies in [since, until) counts, in milliseconds since 1970. Of several samples a bar keeps the
    // last, and the sum in the column that accrues, if one does. What is sent twice counts once.
    BarFold(Frequency interval, std::int64_t since, std::int64_t until,
            std::span<const std::string_view> columns, std::string_view accruing = {});

    void add(std::int64_t time, const Candle& candle);
    void add(std::int64_t time, std::size_t column, double value);

    // The bars that anything came for.
    Series finish() &&;

private:
    struct Prices {
        std::int64_t bar;  // when it begins
        Candle candle;
    };
    // Long series have millions of them, so that each byte counts.
    struct Sample {
        std::int64_t bar, time;
        double value;
    };
    struct Column {
        std::string_view name;
        bool accrues;
        std::vector<Sample> samples;
    };

    bool is_wanted(std::int64_t time) const { return time >= since_ && time < until_; }

    Frequency interval_;
    std::int64_t since_, until_;
    std::vector<Prices> prices_;
    std::vector<Column> columns_;
};

}  // namespace torvex
