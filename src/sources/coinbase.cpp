/*
 * Fetches Coinbase candles in fixed spans of time and lists the spot products that trade there.
 * Requests count time in seconds, while the bars handed on have milliseconds, so times are
 * converted on the way in and on the way out. Answers are decoded into the structs below, each
 * candle is turned into a bar, and the gathered rows become one series at the end. A refusal at
 * any step ends the request without a partial series.
 */
#include <algorithm>

#include "sources/answers.h"
#include "sources/providers.h"
#include "sources/times.h"

namespace torvex {
namespace {

constexpr std::string_view kProducts = "/api/v3/brokerage/market/products";
constexpr std::int64_t kBarsAtOnce = 300;
constexpr http::Pause kPause{120};

constexpr Cadence kCadences[] = {{"1m", "ONE_MINUTE"},     {"5m", "FIVE_MINUTE"}, {"15m", "FIFTEEN_MINUTE"},
                                 {"30m", "THIRTY_MINUTE"}, {"1h", "ONE_HOUR"},    {"2h", "TWO_HOUR"},
                                 {"6h", "SIX_HOUR"},       {"1d", "ONE_DAY"}};

// The values stay raw JSON here; read_bar turns them into numbers and refuses what it cannot read.
struct CandleRow {
    Json start, low, high, open, close, volume;

    static constexpr const char* name = "struct CandleRow";
    static constexpr auto fields() {
        return std::tuple{state("start", &CandleRow::start), state("low", &CandleRow::low),
                          state("high", &CandleRow::high),   state("open", &CandleRow::open),
                          state("close", &CandleRow::close), state("volume", &CandleRow::volume)};
    }
};
struct Page {
    std::vector<CandleRow> candles;

    static constexpr const char* name = "struct CandlesEnvelope";
    static constexpr auto fields() { return std::tuple{defaulted("candles", &Page::candles)}; }
};

struct Product {
    std::string product_id;
    std::optional<std::string> product_type;
    bool trading_disabled = false;
    std::optional<std::string> status;

    const std::string* traded_symbol() const {
        // A product without a type counts as spot.
        const bool is_spot = product_type.value_or("SPOT") == "SPOT";
        // A missing status is not equal to "online", so such a product is left out. The pointer is
        // into this Product and lives no longer than it does.
        return status == "online" && !trading_disabled && is_spot ? &product_id : nullptr;
    }

    static constexpr const char* name = "struct Product";
    static constexpr auto fields() {
        return std::tuple{
            state("product_id", &Product::product_id), defaulted("product_type", &Product::product_type),
            defaulted("trading_disabled", &Product::trading_disabled), defaulted("status", &Product::status)};
    }
};
struct Products {
    std::vector<Product> products;

    static constexpr const char* name = "struct Products";
    static constexpr auto fields() { return std::tuple{defaulted("products", &Products::products)}; }
};

struct ErrorBody {
    std::optional<std::string> error, message;

    static constexpr const char* name = "struct ErrorBody";
    static constexpr auto fields() {
        return std::tuple{defaulted("error", &ErrorBody::error), defaulted("message", &ErrorBody::message)};
    }
};

// Sorts a failed answer into a refusal of the symbol or a general one. A body that cannot be
// decoded counts as one with neither field, so then the status alone decides.
std::unexpected<Refusal> refuse_answer(const http::Response& response) {
    const ErrorBody body = read_body<ErrorBody>(response).value_or(ErrorBody());
    const bool is_symbol =
        response.status == 404 || body.error == "NOT_FOUND" || body.error == "INVALID_ARGUMENT";
    // The 429 is tested first, for its body could also name one of the errors above, and a rate
    // limit must not be told as a wrong symbol.
    if (response.status == 429 || !is_symbol) return refuse_response(response);
    // The text is the message if there is one, else the error's name, else the body as it came.
    return refuse_symbol(body.message.value_or(body.error.value_or(response.body)));
}

Result<BarRow> read_bar(const CandleRow& row) {
    const Result<std::int64_t> start = read_time(row.start, "candle ", "start");
    if (!start) return std::unexpected(start.error());
    // read_candle goes by position: open, high, low, close, volume. CandleRow declares its members
    // in another order, so they are named one by one here.
    const auto candle = read_candle({{row.open, row.high, row.low, row.close, row.volume}}, "candle ");
    if (!candle) return std::unexpected(candle.error());
    return BarRow{to_milliseconds(*start), *candle};
}

}  // namespace

// One span of time after another, for the provider gives no more bars at once. Bars that begin at either end belong to
// a span. So it ends just before the next one begins: with a bar too many, it would lose one.
Result<Series> Coinbase::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto granularity = find_word(kCadences, wanted.interval);
    if (!granularity) return std::unexpected(granularity.error());
    // Without an end the series runs up to now. The time is read once, so the end does not move
    // while pages are fetched.
    const std::int64_t since = to_seconds(wanted.since),
                       until = to_seconds(wanted.until.value_or(now_in_milliseconds())),
                       at_once = kBarsAtOnce * static_cast<std::int64_t>(wanted.interval.seconds());

    std::vector<BarRow> rows;
    // Steps by time and not by what came back, so an empty page in a quiet stretch does not end
    // the loop, and the order of rows within a page does not matter to it. Nothing is asked for if
    // `since` is not before `until`.
    for (std::int64_t start = since; start < until; start += at_once) {
        const http::Request request{address(kProducts) + "/" + http::path_segment(wanted.symbol) + "/candles",
                                    {{"start", std::to_string(start)},
                                     {"end", std::to_string(std::min(start + at_once, until) - 1)},
                                     {"granularity", *granularity},
                                     {"limit", std::to_string(kBarsAtOnce)}}};
        // Only the first request goes without kPause.
        const auto page = read_document<Page>(transfers.get(request, start == since ? http::Pause() : kPause),
                                              "candle JSON", refuse_answer);
        if (!page) return std::unexpected(page.error());
        for (const CandleRow& candle : page->candles) {
            const Result<BarRow> row = read_bar(candle);
            if (!row) return std::unexpected(row.error());
            rows.push_back(*row);
        }
    }
    // The empty list says that these bars have no columns beyond prices and volume.
    return series_of(std::move(rows), wanted, {});
}

// Asks once for the whole listing and refuses by the same rules as for candles;
// Product::traded_symbol picks what counts as traded.
Result<std::vector<std::string>> Coinbase::tickers(http::Transfers& transfers) const {
    const auto listed =
        read_document<Products>(transfers.get({address(kProducts)}), "products JSON", refuse_answer);
    if (!listed) return std::unexpected(listed.error());
    return traded_symbols(listed->products);
}

}  // namespace torvex
