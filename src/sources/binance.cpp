/*
 * Fetches spot bars from Binance page by page and lists the symbols that trade there. Each row of
 * a page becomes a bar with four further values, and the page's size and latest time tell Pages
 * where to go on or when to stop. The first refusal ends the whole request, and the rows gathered
 * by then are dropped.
 */
#include "sources/binance_family.h"
#include "sources/providers.h"

namespace torvex {
namespace {

constexpr std::size_t kBarsAtOnce = 1000;
constexpr http::Pause kPause{100};

struct Coin {
    std::string symbol, status;

    // Points into this Coin, so it is valid only as long as the Coin is; null for any status but
    // TRADING, an empty one included.
    const std::string* traded_symbol() const { return status == "TRADING" ? &symbol : nullptr; }

    static constexpr const char* name = "struct ExchangeSymbol";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &Coin::symbol), defaulted("status", &Coin::status)};
    }
};

Result<BarRow> read_bar(const Json& json) {
    const auto kline = read_kline(json, "kline");
    if (!kline) return std::unexpected(kline.error());
    // Element 0 is the open time, which read_kline has taken, so the prices begin at element 1.
    const auto prices = read_candle(kline->row.subspan(1), "kline ");
    if (!prices) return std::unexpected(prices.error());
    const std::span<const Json> row = kline->row;
    const bool has_trades = row.size() > 8 && !row[8].text();  // a count, and never the text of one
    // Element 6, the close time, is left out; the four values must keep the order of kSpotColumns.
    return BarRow{kline->time,
                  *prices,
                  {real_or_missing(row, 7), has_trades ? real_or_missing(row, 8) : kMissing,
                   real_or_missing(row, 9), real_or_missing(row, 10)}};
}

}  // namespace

Result<Series> Binance::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto interval = find_kline_word(wanted.interval);
    if (!interval) return std::unexpected(interval.error());

    std::vector<BarRow> rows;
    Pages pages{wanted.since, wanted.until.value_or(std::numeric_limits<std::int64_t>::max()), kBarsAtOnce};
    for (http::Pause pause{}; pages.has_next(); pause = kPause) {
        http::Request request{address("/api/v3/klines"),
                              {{"symbol", wanted.symbol},
                               {"interval", *interval},
                               {"startTime", std::to_string(pages.start)},
                               {"limit", std::to_string(kBarsAtOnce)}}};
        // Pages leaves `until` itself out, so with 60000 the query says 59999 and the bar that
        // begins at 60000 stays out.
        if (wanted.until) request.query.emplace_back("endTime", std::to_string(*wanted.until - 1));
        const auto page =
            read_document<Json::List>(transfers.get(request, pause), "kline JSON", refuse_binance_response);
        if (!page) return std::unexpected(page.error());

        std::int64_t latest = std::numeric_limits<std::int64_t>::min();
        for (const Json& kline : *page) {
            const Result<BarRow> row = read_bar(kline);
            if (!row) return std::unexpected(row.error());
            rows.push_back(*row);
            latest = std::max(latest, row->time);
        }
        // Fewer than 1000 rows end the loop. After a full page of minute bars from 0 the latest is
        // 59940000 and the next start 59940001, so that bar does not come twice.
        pages.turn(page->size(), latest);
    }
    if (rows.empty()) return Series();
    return series_of(std::move(rows), wanted, kSpotColumns);
}

Result<std::vector<std::string>> Binance::tickers(http::Transfers& transfers) const {
    return list_symbols<Coin>(address("/api/v3/exchangeInfo"), transfers);
}

}  // namespace torvex
