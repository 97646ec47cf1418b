/*
 * Reads OKX's candles page by page, from the latest back to the start of the span, and lists its
 * spot instruments. `open_envelope` turns the provider's own codes into refusals and hands over
 * the data, `read_bar` reads one row, and `series_of` puts the collected rows in order and drops
 * those outside the span. The earliest time of one page is the limit for the next, so the requests
 * have to follow one another.
 */
#include <algorithm>
#include <limits>

#include "sources/answers.h"
#include "sources/providers.h"

namespace torvex {
namespace {

// Serves both as the limit asked for and as the mark of a full page. If the provider gave fewer
// than this at once, the first page would already pass for the last.
constexpr std::size_t kBarsAtOnce = 100;
constexpr http::Pause kPause{120};

// From six hours on a bar follows UTC only where it is asked to.
constexpr Cadence kCadences[] = {{"1m", "1m"},    {"3m", "3m"},      {"5m", "5m"},    {"15m", "15m"},
                                 {"30m", "30m"},  {"1h", "1H"},      {"2h", "2H"},    {"4h", "4H"},
                                 {"6h", "6Hutc"}, {"12h", "12Hutc"}, {"1d", "1Dutc"}, {"2d", "2Dutc"},
                                 {"3d", "3Dutc"}, {"1w", "1Wutc"},   {"1M", "1Mutc"}, {"3M", "3Mutc"}};

constexpr std::string_view kColumns[] = {"vol_ccy", "quote_volume"};

// Everything comes in an envelope, which has its own word for failures.
template <class T>
struct Envelope {
    std::string code, msg;
    std::vector<T> data;

    static constexpr const char* name = "struct OkxEnvelope";
    static constexpr auto fields() {
        return std::tuple{state("code", &Envelope::code), defaulted("msg", &Envelope::msg),
                          defaulted("data", &Envelope::data)};
    }
};

struct Instrument {
    std::string instId, state;

    // Null stands for an instrument that is not live.
    const std::string* traded_symbol() const { return state == "live" ? &instId : nullptr; }

    static constexpr const char* name = "struct Instrument";
    static constexpr auto fields() {
        // The member `state` hides the function of that name here, hence the qualified call.
        return std::tuple{torvex::state("instId", &Instrument::instId), defaulted("state", &Instrument::state)};
    }
};

template <class T>
Result<std::vector<T>> open_envelope(const Result<http::Response>& answer, std::string_view name) {
    Result<Envelope<T>> envelope = read_document<Envelope<T>>(answer, name);
    if (!envelope) return std::unexpected(envelope.error());
    auto& [code, msg, data] = *envelope;
    // The data is moved out of the envelope, which is why that is not const. Codes are compared as
    // text, as they are sent.
    if (code == "0") return std::move(data);
    if (code == "51001") return refuse_symbol(msg);
    if (code == "50011" || code == "50013") return refuse_rate();
    return refuse_status(200, fill("OKX code {}: {}", code, msg));
}

Result<BarRow> read_bar(const Json& json) {
    const auto row = read_row(json, "candle", 6);
    if (!row) return std::unexpected(row.error());
    const auto time = read_time((*row)[0], "candle ", "ts");
    if (!time) return std::unexpected(time.error());
    const auto candle = read_candle(row->subspan(1), "candle ");
    if (!candle) return std::unexpected(candle.error());
    // Indexes 6 and 7 match the order of `kColumns`, and are NaN where the row is too short. The
    // time is already in milliseconds.
    return BarRow{*time, *candle, {real_or_missing(*row, 6), real_or_missing(*row, 7)}};
}

}  // namespace

// Backwards in time, for the provider gives the latest bars before a moment.
Result<Series> Okx::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto bar = find_word(kCadences, wanted.interval);
    if (!bar) return std::unexpected(bar.error());

    std::vector<BarRow> rows;
    // Without an end the first request carries no `after` and so begins with the latest bars.
    std::optional<std::int64_t> before = wanted.until;
    for (http::Pause pause{};; pause = kPause) {
        http::Request request{
            address("/api/v5/market/history-candles"),
            {{"instId", wanted.symbol}, {"bar", *bar}, {"limit", std::to_string(kBarsAtOnce)}}};
        if (before) request.query.emplace_back("after", std::to_string(*before));
        const auto page = open_envelope<Json>(transfers.get(request, pause), "candle JSON");
        if (!page) return std::unexpected(page.error());

        // An empty page leaves this at the greatest value, but being short it also ends the loop.
        std::int64_t earliest = std::numeric_limits<std::int64_t>::max();
        for (const Json& candle : *page) {
            const Result<BarRow> row = read_bar(candle);
            if (!row) return std::unexpected(row.error());
            earliest = std::min(earliest, row->time);
            rows.push_back(*row);
        }
        // A page that reaches no further back than the last limit would be asked for again without
        // end.
        const bool is_stuck = before && earliest >= *before;
        // With 250 bars the pages hold 100, 100 and 50, and the third ends the loop; with exactly
        // 200, a third, empty page does.
        if (page->size() < kBarsAtOnce || earliest <= wanted.since || is_stuck) break;
        before = earliest;
    }
    return series_of(std::move(rows), wanted, kColumns);
}

Result<std::vector<std::string>> Okx::tickers(http::Transfers& transfers) const {
    const auto listed = open_envelope<Instrument>(
        transfers.get({address("/api/v5/public/instruments"), {{"instType", "SPOT"}}}), "instruments JSON");
    if (!listed) return std::unexpected(listed.error());
    return traded_symbols(*listed);
}

}  // namespace torvex
