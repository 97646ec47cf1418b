/*
 * Builds bars from samples that CoinGecko takes at moments of its own, not on the edges of bars.
 * `bars` splits the span into requests, `take_first` sorts each answer into one map keyed by the
 * start of the bar, and `columns_of` turns that map into a series and works out the supply. The
 * map outlives the single request, so a bar cut by the edge between two requests still comes out
 * as one.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <map>

#include "base/unicode.h"
#include "base/version.h"
#include "sources/answers.h"
#include "sources/providers.h"
#include "sources/times.h"

namespace torvex {
namespace {

constexpr http::Pause kPause{1500};
// 80 days are 6,912,000,000 milliseconds, more than 32 bits hold, so the product needs the `LL`.
constexpr std::int64_t kHourlyAtOnce = 80 * 86'400'000LL;  // over longer spans the provider samples once a day

// The position counts: `bars` fills columns 0 to 2 by number, and `columns_of` unpacks all four in
// this order and computes the last.
constexpr std::string_view kColumns[] = {"price", "market_cap", "total_volume", "circulating_supply"};

using Samples = std::vector<std::array<double, 2>>;  // a time and a value
struct MarketChart {
    Samples prices, market_caps, total_volumes;

    static constexpr const char* name = "struct MarketChart";
    static constexpr auto fields() {
        return std::tuple{defaulted("prices", &MarketChart::prices),
                          defaulted("market_caps", &MarketChart::market_caps),
                          defaulted("total_volumes", &MarketChart::total_volumes)};
    }
};

struct Coin {
    std::string id;

    const std::string* traded_symbol() const { return &id; }

    static constexpr const char* name = "struct CoinListEntry";
    static constexpr auto fields() { return std::tuple{state("id", &Coin::id)}; }
};

std::unexpected<Refusal> refuse_answer(const http::Response& response) {
    if (response.status != 404) return refuse_response(response);
    return refuse_symbol(fill(
        "CoinGecko has no such coin id (ids look like `bitcoin`, not `BTC` — see `torvex list tickers cg`): {}",
        response.body));
}

std::vector<http::Header> headers_of(const CoinGecko& provider) {
    std::vector<http::Header> headers = {{"User-Agent", provider.user_agent}};
    if (provider.api_key) headers.push_back({"x-cg-demo-api-key", *provider.api_key, true});
    return headers;
}

std::optional<std::string> key_in_environment() {
    const char* key = std::getenv("COINGECKO_API_KEY");
    // A key that is blank or not UTF-8 counts as none, and `headers_of` then leaves its header
    // out.
    if (!key || !is_utf8(key) || trimmed(key).empty()) return std::nullopt;
    return key;
}

// The columns of bars, by when these begin.
using Bars = std::map<std::int64_t, std::array<double, std::size(kColumns)>>;

// Of each series a bar keeps the first sample.
void take_first(const Samples& samples, std::size_t column, const Wanted& wanted, Bars& bars) {
    for (const auto& [time, value] : samples) {
        if (truncated(time) < wanted.since) continue;  // it may be too early to have a bar at all
        const std::int64_t start = bar_start(truncated(time), wanted.interval);
        if (!wanted.includes(start)) continue;
        double& first =
            bars.try_emplace(start, std::array{kMissing, kMissing, kMissing, kMissing}).first->second[column];
        // NaN marks a place that is still empty. Hourly samples of 10:04 and 10:58 both belong to
        // the bar of 10:00, which keeps the one that is met first, so requests have to run
        // forwards in time.
        if (std::isnan(first)) first = value;
    }
}

Series columns_of(const Bars& bars) {
    Series series;
    for (const std::string_view name : kColumns) series.columns.push_back({name, {}});
    // Each entry is copied, because the supply is written into it while the map is const. The
    // map's order gives the times in ascending order.
    for (auto [start, values] : bars) {
        auto& [price, market_cap, total_volume, supply] = values;
        // A missing price is NaN, which passes this test and makes the supply NaN too. A price of
        // zero leaves the supply missing.
        if (price != 0.0) supply = market_cap / price;
        series.times.push_back(start);
        for (std::size_t i = 0; i < values.size(); ++i) series.columns[i].values.push_back(values[i]);
    }
    return series;
}

}  // namespace

CoinGecko::CoinGecko()
    : Provider("https://api.coingecko.com"),
      user_agent(fill("torvex/{} (+https://torvex.example)", kVersion)),
      api_key(key_in_environment()) {}

Result<Series> CoinGecko::bars(const Wanted& asked, http::Transfers& transfers) const {
    using Unit = Frequency::Unit;
    const auto [unit, count] = asked.interval;
    // Hours pass in any number, other units only singly: 4h and 1w are served, 15m and 2w refused.
    if (unit == Unit::minute || (unit != Unit::hour && count > 1)) return refuse_interval(asked.interval);
    Wanted wanted = asked;
    // An open end is fixed to the present once, so that all requests and the choice of bars go by
    // the same moment.
    wanted.until = asked.until.value_or(now_in_milliseconds());
    const std::int64_t until = *wanted.until,
                       at_once = unit == Unit::hour ? kHourlyAtOnce : until - wanted.since;

    Bars bars;
    // Hourly bars over 200 days take three requests, from day 0, 80 and 160, the last one cut at
    // day 200. Other intervals take a single request, and an empty span none.
    for (std::int64_t start = wanted.since; start < until; start += at_once) {
        // `to` is rounded down to a second and raised by one, so an end at 1,500 ms is asked for
        // as 2 and loses nothing. Neighbouring spans overlap by that second, but a sample sent
        // twice changes nothing, since the first stays.
        const http::Request request{
            address("/api/v3/coins/") + http::path_segment(wanted.symbol) + "/market_chart/range",
            {{"vs_currency", vs_currency},
             {"from", std::to_string(to_seconds(start))},
             {"to", std::to_string(to_seconds(std::min(start + at_once, until)) + 1)}},
            headers_of(*this)};
        const auto chart =
            read_document<MarketChart>(transfers.get(request, start == wanted.since ? http::Pause() : kPause),
                                       "market_chart JSON", refuse_answer);
        if (!chart) return std::unexpected(chart.error());
        take_first(chart->prices, 0, wanted, bars);
        take_first(chart->market_caps, 1, wanted, bars);
        take_first(chart->total_volumes, 2, wanted, bars);
    }
    return columns_of(bars);
}

Result<std::vector<std::string>> CoinGecko::tickers(http::Transfers& transfers) const {
    const auto listed =
        read_document<std::vector<Coin>>(transfers.get({address("/api/v3/coins/list"), {}, headers_of(*this)}),
                                         "coins/list JSON", refuse_answer);
    if (!listed) return std::unexpected(listed.error());
    return traded_symbols(*listed);
}

}  // namespace torvex
