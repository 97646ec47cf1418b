/*
 * Reads Kraken's candles and pairs, both of which arrive in an envelope that `open_envelope`
 * checks and unwraps. For bars, a single request is made; `find_bars` picks the list out of the
 * result, `read_bar` turns each row into a `BarRow`, and `series_of` orders them and keeps those
 * wanted. Any step that fails ends the call with its refusal.
 */
#include <algorithm>
#include <limits>

#include "sources/answers.h"
#include "sources/providers.h"
#include "sources/times.h"

namespace torvex {
namespace {

// The provider's word is the length in minutes: 15 days are 15 * 1440 = 21600.
constexpr Cadence kCadences[] = {{"1m", "1"},   {"5m", "5"},    {"15m", "15"},    {"30m", "30"},  {"1h", "60"},
                                 {"4h", "240"}, {"1d", "1440"}, {"15d", "21600"}, {"1w", "10080"}};

constexpr std::string_view kColumns[] = {"vwap", "n_trades"};

// Everything comes in an envelope, which has its own word for failures.
struct Envelope {
    std::vector<std::string> error;
    Json result;

    static constexpr const char* name = "struct KrakenEnvelope";
    static constexpr auto fields() {
        return std::tuple{defaulted("error", &Envelope::error), defaulted("result", &Envelope::result)};
    }
};

std::unexpected<Refusal> refuse_errors(const std::vector<std::string>& errors) {
    // The first error that is recognised decides the kind of refusal. Only when none is are they
    // all reported together, with 200 as the status, since the failure stands in the body.
    for (const std::string& error : errors) {
        if (error.starts_with("EQuery:Unknown asset pair")) return refuse_symbol(error);
        if (error.starts_with("EAPI:Rate limit exceeded") || error.starts_with("EService:Throttled")) {
            return refuse_rate();
        }
    }
    return refuse_status(200, fill("Kraken error {}", joined(errors, ", ")));
}

Result<Json> open_envelope(const Result<http::Response>& answer, std::string_view name, std::string_view what) {
    const Result<Envelope> envelope = read_document<Envelope>(answer, name);
    if (!envelope) return std::unexpected(envelope.error());
    // Errors are looked at before the result, so that an answer that has errors and no result is
    // refused for its errors and not for its form.
    if (!envelope->error.empty()) return refuse_errors(envelope->error);
    // Callers dereference `object()` without a test of their own and rely on this one.
    if (!envelope->result.object()) return refuse_decoding(fill("{} `result` is not an object", what));
    return envelope->result;
}

Result<BarRow> read_bar(const Json& json) {
    static constexpr std::string_view names[] = {"open", "high", "low", "close", "vwap", "volume"};
    // The 7 fields run from the time to the volume. The number of trades, at index 7, may be
    // lacking and is then NaN.
    const auto row = read_row(json, "candle", 7);
    if (!row) return std::unexpected(row.error());
    const auto time = read_time((*row)[0], "candle ", "time");
    if (!time) return std::unexpected(time.error());
    const auto bar = read_reals(row->subspan(1), "candle ", names);
    if (!bar) return std::unexpected(bar.error());
    const auto [open, high, low, close, vwap, volume] = *bar;
    // The row has the vwap before the volume, while a candle ends with the volume, so the values
    // are put in another order here. Times come in seconds and are kept in milliseconds. The
    // further values must follow the order of `kColumns`.
    return BarRow{to_milliseconds(*time), {open, high, low, close, volume}, {vwap, real_or_missing(*row, 7)}};
}

// The bars stand under the pair's name, as the provider writes it, beside the time of the last bar that has
// ended.
Result<Json::List> find_bars(const Json::Object& result) {
    // The first member with another name than `last` is taken for the bars, whatever it is called.
    const auto bars = std::ranges::find_if(result, [](const auto& member) { return member.first != "last"; });
    if (bars == result.end()) return refuse_decoding("OHLC `result` carries no candle series");
    if (!bars->second.list()) return refuse_decoding("OHLC candle series is not an array");
    return *bars->second.list();
}

}  // namespace

Result<Series> Kraken::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto minutes = find_word(kCadences, wanted.interval);
    if (!minutes) return std::unexpected(minutes.error());

    // The provider gives the bars later than `since`, without the one that begins then.
    const http::Request request{address("/0/public/OHLC"),
                                {{"pair", wanted.symbol},
                                 {"interval", *minutes},
                                 {"since", std::to_string(to_seconds(wanted.since) - 1)}}};
    const auto result = open_envelope(transfers.get(request), "candle JSON", "OHLC");
    if (!result) return std::unexpected(result.error());
    const auto bars = find_bars(*result->object());
    if (!bars) return std::unexpected(bars.error());
    // This starting value cuts off no bar.
    std::int64_t last_ended = std::numeric_limits<std::int64_t>::max();
    if (load((*result)["last"], last_ended)) last_ended = to_milliseconds(last_ended);

    std::vector<BarRow> rows;
    for (const Json& bar : *bars) {
        const Result<BarRow> row = read_bar(bar);
        if (!row) return std::unexpected(row.error());
        // The bar still running is left out, as its values can change: with hourly bars and `last`
        // at 10:00, the bar of 11:00 is dropped.
        if (row->time <= last_ended) rows.push_back(*row);
    }
    return series_of(std::move(rows), wanted, kColumns);
}

Result<std::vector<std::string>> Kraken::tickers(http::Transfers& transfers) const {
    const auto pairs =
        open_envelope(transfers.get({address("/0/public/AssetPairs")}), "asset pairs JSON", "asset pairs");
    if (!pairs) return std::unexpected(pairs.error());
    std::vector<std::string> names;
    for (const auto& [key, pair] : *pairs->object()) {
        const std::string *status = pair["status"].text(), *name = pair["altname"].text();
        // A pair without a status counts as online; one without an `altname` is passed over.
        if (name && (!status || *status == "online")) names.push_back(*name);
    }
    // The members are listed under their keys, whose order need not be that of the names
    // collected.
    std::ranges::sort(names);
    return names;
}

}  // namespace torvex
