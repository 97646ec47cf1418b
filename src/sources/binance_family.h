// What Binance's market for coins, its market for contracts and its archive have in common.
#pragma once

#include <algorithm>
#include <limits>

#include "http/transfers.h"
#include "sources/answers.h"
#include "sources/series.h"

namespace torvex {

// The further columns, of which the market for coins has the first four.
inline constexpr std::string_view kBinanceColumns[] = {"quote_volume",
                                                       "n_trades",
                                                       "taker_buy_base_volume",
                                                       "taker_buy_quote_volume",
                                                       "funding_rate",
                                                       "premium_index",
                                                       "open_interest",
                                                       "open_interest_value",
                                                       "long_short_ratio",
                                                       "top_trader_account_ratio",
                                                       "top_trader_position_ratio",
                                                       "taker_long_short_ratio"};
inline constexpr std::span kSpotColumns = std::span(kBinanceColumns).first<4>();
inline constexpr std::string_view kAccruingColumn = "funding_rate";  // a cost; all others are levels

// What a value is called where it comes from, and the column that it goes to.
struct ColumnSource {
    std::string_view name;
    std::size_t column = 0;

    constexpr ColumnSource() = default;
    constexpr ColumnSource(std::string_view name, std::string_view column)
        : name(name), column(std::ranges::find(kBinanceColumns, column) - kBinanceColumns) {}
};

// The further values of a row: a list that tables can hold.
class ColumnSources {
public:
    constexpr ColumnSources(std::initializer_list<ColumnSource> sources) : count_(sources.size()) {
        std::ranges::copy(sources, sources_.begin());
    }
    constexpr const ColumnSource* begin() const { return sources_.data(); }
    constexpr const ColumnSource* end() const { return sources_.data() + count_; }

private:
    std::array<ColumnSource, 6> sources_;
    std::size_t count_;
};

// Bars come as lists, whose elements are these.
inline constexpr std::array<std::string_view, 12> kKlineLayout = {"open_time",
                                                                  "open",
                                                                  "high",
                                                                  "low",
                                                                  "close",
                                                                  "volume",
                                                                  "close_time",
                                                                  "quote_volume",
                                                                  "count",
                                                                  "taker_buy_volume",
                                                                  "taker_buy_quote_volume",
                                                                  "ignore"};
inline constexpr ColumnSources kKlineColumns = {{"quote_volume", "quote_volume"},
                                                {"count", "n_trades"},
                                                {"taker_buy_volume", "taker_buy_base_volume"},
                                                {"taker_buy_quote_volume", "taker_buy_quote_volume"}};
inline constexpr ColumnSources kPremiumColumns = {{"close", "premium_index"}};

// The cadences of both markets, and when the bar that a time lies in begins: those of three days are counted from
// 1970-01-02 on.
Result<std::string> find_kline_word(Frequency interval);
std::int64_t kline_start(std::int64_t time, Frequency interval);

// When the first bar begins that does so at a time or after it.
std::int64_t first_kline_start(std::int64_t time, Frequency interval);

std::unexpected<Refusal> refuse_binance_response(const http::Response& response);

// A bar of a market. `what` names the row in refusals.
struct Kline {
    std::int64_t time;
    std::span<const Json> row;
};
Result<Kline> read_kline(const Json& row, std::string_view what);

// Pages of rows in the order of time. Each begins a millisecond after the latest row of the page before, or where
// that one's span has ended if pages have one.
struct Pages {
    std::int64_t start, end;
    std::size_t rows_at_once;
    std::int64_t span = 0;
    bool is_over = false;

    bool has_next() const { return !is_over && start < end; }
    std::int64_t page_end() const { return span ? std::min(start + span, end) : end; }

    // To be told how many rows a page had, and the latest time among them.
    void turn(std::size_t rows, std::int64_t latest) {
        if (span) {
            start = page_end();
            return;
        }
        is_over = rows < rows_at_once || latest < start || latest == std::numeric_limits<std::int64_t>::max();
        if (!is_over) start = latest + 1;
    }
};

// The listing of a market.
template <class Entry>
struct ExchangeInfo {
    std::vector<Entry> symbols;

    static constexpr const char* name = "struct ExchangeInfo";
    static constexpr auto fields() { return std::tuple{defaulted("symbols", &ExchangeInfo::symbols)}; }
};
template <class Entry>
Result<std::vector<std::string>> list_symbols(std::string address, http::Transfers& transfers) {
    const auto listed = read_document<ExchangeInfo<Entry>>(transfers.get({std::move(address)}),
                                                           "exchangeInfo JSON", refuse_binance_response);
    if (!listed) return std::unexpected(listed.error());
    return traded_symbols(listed->symbols);
}

}  // namespace torvex
