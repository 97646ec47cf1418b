// Bars out of what was sampled at other times: candles, and values of single columns that come several times a bar or
// not at all. Everything may come in any order.
#pragma once

#include <map>

#include "market/frequency.h"
#include "sources/series.h"

namespace torvex {

class Fold {
public:
    // What of several samples a bar keeps: of a level the last, of what accrues the sum.
    enum class Keep { last, sum };

    // Only what lies in [since, until) counts, in milliseconds since 1970.
    Fold(Frequency interval, std::int64_t since, std::int64_t until, std::span<const std::string_view> columns);

    void add(std::int64_t time, const Candle& candle);
    void add(std::int64_t time, std::size_t column, double value, Keep keep);

    // The bars that anything came for.
    Series finish() const;

private:
    struct Column {
        std::vector<double> values;
        std::vector<std::int64_t> times;  // of the latest samples
    };
    using Bars = std::map<std::int64_t, std::size_t>;

    bool is_wanted(std::int64_t time) const { return time >= since_ && time < until_; }
    std::size_t position_of(std::int64_t time);

    Frequency interval_;
    std::int64_t since_, until_;
    std::span<const std::string_view> names_;

    Bars bars_;  // by when they begin: their positions in the vectors, where they lie as they came
    Bars::iterator last_asked_ = bars_.end();
    std::vector<Candle> candles_;
    std::vector<Column> columns_;
    bool has_candles_ = false;
};

}  // namespace torvex
