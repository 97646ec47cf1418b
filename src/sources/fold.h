// Bars out of what was sampled at other times: candles, and values of single columns that come several times a bar or
// not at all. Everything may come in any order.
#pragma once

#include "market/frequency.h"
#include "sources/series.h"

namespace torvex {

class Fold {
public:
    // What of several samples a bar keeps: of a level the last, of what accrues the sum.
    enum class Keep : std::uint8_t { last, sum };

    // Only what lies in [since, until) counts, in milliseconds since 1970.
    Fold(Frequency interval, std::int64_t since, std::int64_t until, std::span<const std::string_view> columns);

    void add(std::int64_t time, const Candle& candle);
    void add(std::int64_t time, std::size_t column, double value, Keep keep);

    // The bars that anything came for.
    Series finish() &&;

private:
    struct Prices {
        std::int64_t bar;  // when it begins
        Candle candle;

        void take(const Prices& next) { candle = next.candle; }
    };
    struct Sample {
        std::int64_t bar, time;
        double value;
        Keep keep;

        void take(const Sample& next);
    };

    bool is_wanted(std::int64_t time) const { return time >= since_ && time < until_; }

    Frequency interval_;
    std::int64_t since_, until_;
    std::span<const std::string_view> names_;
    std::vector<Prices> prices_;
    std::vector<std::vector<Sample>> columns_;
};

}  // namespace torvex
