/*
 * Holds the rules that the readers of Binance's data share: which cadences are served, where bars
 * begin, how refusals are sorted and how the head of a kline is read. Times are in milliseconds;
 * kline_start rounds one down to its bar, and first_kline_start builds on it to round up.
 */
#include "sources/binance_family.h"

#include "sources/times.h"

namespace torvex {
namespace {

struct ErrorBody {
    std::int64_t code = 0;
    std::string msg;

    static constexpr const char* name = "struct BinanceError";
    static constexpr auto fields() {
        return std::tuple{state("code", &ErrorBody::code), state("msg", &ErrorBody::msg)};
    }
};

}  // namespace

Result<std::string> find_kline_word(Frequency interval) {
    static constexpr std::string_view served[] = {"1m", "3m", "5m",  "15m", "30m", "1h", "2h", "4h",
                                                  "6h", "8h", "12h", "1d",  "3d",  "1w", "1M"};
    std::string word = interval.as_token();
    // The match heeds case, which alone tells 1m, a minute, from 1M, a month.
    if (std::ranges::find(served, word) == std::end(served)) return refuse_interval(interval);
    return word;
}

std::int64_t kline_start(std::int64_t time, Frequency interval) {
    const bool is_late = interval == Frequency{Frequency::Unit::day, 3};
    // Three-day bars are moved back by a day, rounded and moved forward again: 1970-01-04 gives
    // 1970-01-02.
    const std::int64_t first = is_late ? 86'400'000 : 0;
    return bar_start(time - first, interval) + first;
}

std::int64_t first_kline_start(std::int64_t time, Frequency interval) {
    const std::int64_t start = kline_start(time, interval);
    if (start == time) return time;
    const bool is_month = interval.unit == Frequency::Unit::month;
    // Months differ in length, so 31 days step past the end of each, and rounding down finds its
    // successor's start: April 1 leads to May 2, then May 1.
    const std::int64_t most_seconds = is_month ? 31 * 86'400 : static_cast<std::int64_t>(interval.seconds());
    return kline_start(start + most_seconds * 1000, interval);
}

std::unexpected<Refusal> refuse_binance_response(const http::Response& response) {
    if (response.status == 418) return refuse_rate_of(response);  // for those who did not heed 429
    const auto body = read_body<ErrorBody>(response);
    // A 429 stays a matter of rate whatever its body says, and a body that cannot be read falls
    // through to the general refusal.
    if (response.status != 429 && body && body->code == -1121) return refuse_symbol(body->msg);
    return refuse_response(response);
}

Result<Kline> read_kline(const Json& json, std::string_view what) {
    const auto row = read_row(json, what, 6);
    if (!row) return std::unexpected(row.error());
    std::int64_t time = 0;
    if (!load((*row)[0], time)) return refuse_decoding(fill("{} openTime is not an integer", what));
    // The Kline has only a span of the elements, so the parsed JSON must outlive it.
    return Kline{time, *row};
}

}  // namespace torvex
