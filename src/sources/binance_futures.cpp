#include "sources/binance_family.h"
#include "sources/fold.h"
#include "sources/providers.h"
#include "sources/times.h"

namespace torvex {
namespace {

constexpr http::Pause kPause{100};

struct Feed {
    std::string_view path;
    std::size_t rows_at_once;
    std::string_view cadence;  // what the cadence is called: bars have an "interval", statistics a "period"
    std::string_view time;     // the name of a row's time; rows that are lists have it first
    ColumnSources columns;
    bool has_prices = false;
    bool is_stamped_at_end = false;  // with the time at which a period ends, not that at which it begins
};
constexpr Feed statistics(std::string_view path, ColumnSources columns, bool is_stamped_at_end = true) {
    return {path, 500, "period", "timestamp", columns, false, is_stamped_at_end};
}
constexpr Feed kFeeds[] = {
    {"/fapi/v1/klines", 1500, "interval", "", kKlineColumns, true},
    {"/fapi/v1/premiumIndexKlines", 1500, "interval", "", kPremiumColumns},
    {"/fapi/v1/fundingRate", 1000, "", "fundingTime", {{"fundingRate", "funding_rate"}}},
    statistics("/futures/data/openInterestHist",
               {{"sumOpenInterest", "open_interest"}, {"sumOpenInterestValue", "open_interest_value"}}),
    statistics("/futures/data/globalLongShortAccountRatio", {{"longShortRatio", "long_short_ratio"}}),
    statistics("/futures/data/topLongShortAccountRatio", {{"longShortRatio", "top_trader_account_ratio"}}),
    statistics("/futures/data/topLongShortPositionRatio", {{"longShortRatio", "top_trader_position_ratio"}}),
    statistics("/futures/data/takerlongshortRatio", {{"buySellRatio", "taker_long_short_ratio"}}, false),
};

// Statistics come in periods of their own: the longest that is no longer than a bar, or else the shortest.
struct Period {
    std::string_view word;
    std::int64_t milliseconds;
};
constexpr std::int64_t kMinute = 60'000, kDay = 1440 * kMinute;
Period statistics_period(Frequency interval) {
    static constexpr Period periods[] = {{"1d", kDay},          {"12h", 720 * kMinute}, {"6h", 360 * kMinute},
                                         {"4h", 240 * kMinute}, {"2h", 120 * kMinute},  {"1h", 60 * kMinute},
                                         {"30m", 30 * kMinute}, {"15m", 15 * kMinute},  {"5m", 5 * kMinute}};
    const auto bar = static_cast<std::int64_t>(interval.seconds()) * 1000;
    const auto fitting =
        std::ranges::find_if(periods, [&](const Period& period) { return period.milliseconds <= bar; });
    return fitting == std::end(periods) ? std::end(periods)[-1] : *fitting;
}

// An element of a list, or a member of an object; null where there is none.
const Json& find_value(const Json& row, std::string_view name) {
    if (!row.list()) return row[name];
    const std::size_t position = std::ranges::find(kKlineLayout, name) - kKlineLayout.begin();
    return position < row.list()->size() ? (*row.list())[position] : row[name];
}

struct Contract {
    std::string symbol, status, contractType;

    const std::string* traded_symbol() const {
        return status == "TRADING" && contractType == "PERPETUAL" ? &symbol : nullptr;
    }

    static constexpr const char* name = "struct ExchangeSymbol";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &Contract::symbol), defaulted("status", &Contract::status),
                          defaulted("contractType", &Contract::contractType)};
    }
};

// What the feeds of one series share.
struct Asked {
    std::string symbol, interval;
    Period period;
    std::int64_t since, until, now;
};

// The way through the pages of one feed.
class FeedReader {
public:
    FeedReader(const Feed& feed, const Asked& asked)
        : feed_(feed), asked_(asked), pages_{asked.since, asked.until, feed.rows_at_once} {
        if (feed.is_stamped_at_end) pages_.end += asked.period.milliseconds;
        if (feed.cadence != "period") return;
        // Of a longer span the service may give the latest rows or the earliest.
        pages_.span = static_cast<std::int64_t>(feed.rows_at_once) * asked.period.milliseconds;
        start_where_served();
    }

    // Where no bar begins, statistics would be asked for all the same, and for times that are still ahead.
    bool has_next() const { return asked_.since < asked_.until && pages_.has_next(); }
    std::string_view path() const { return feed_.path; }
    http::Request next(std::string address) const;
    Status take(const Result<http::Response>& answer, BarFold& fold);

private:
    void start_where_served();
    Result<std::int64_t> take_row(const Json& row, BarFold& fold) const;
    Result<std::int64_t> take_kline(const Json& row, BarFold& fold) const;
    Result<std::int64_t> read_time_of(const Json& row) const;

    Feed feed_;
    const Asked& asked_;
    Pages pages_;
    bool may_be_gone_ = false;
};

// Statistics are served for the last 30 days. What ended before is asked for all the same, and may be refused.
void FeedReader::start_where_served() {
    constexpr std::int64_t served = 30 * kDay;
    const std::int64_t oldest = asked_.now - served;
    may_be_gone_ = asked_.until <= oldest;
    if (may_be_gone_) {
        pages_.start = std::max(asked_.since, asked_.until - served);
    } else if (asked_.since < oldest) {
        pages_.start = oldest + asked_.period.milliseconds;
    }
}

http::Request FeedReader::next(std::string address) const {
    http::Request request{std::move(address),
                          {{"symbol", asked_.symbol},
                           {"startTime", std::to_string(pages_.start)},
                           {"limit", std::to_string(feed_.rows_at_once)}}};
    if (!feed_.cadence.empty()) {
        request.query.emplace_back(feed_.cadence,
                                   feed_.cadence == "period" ? asked_.period.word : asked_.interval);
    }
    request.query.emplace_back("endTime", std::to_string(pages_.page_end() - 1));
    return request;
}

Status FeedReader::take(const Result<http::Response>& answer, BarFold& fold) {
    if (may_be_gone_ && answer && answer->status == 400) return pages_.is_over = true, Status();
    const auto page = read_document<Json::List>(answer, fill("{} JSON", feed_.path), refuse_binance_response);
    if (!page) return std::unexpected(page.error());
    std::int64_t latest = std::numeric_limits<std::int64_t>::min();
    for (const Json& row : *page) {
        const auto time = take_row(row, fold);
        if (!time) return std::unexpected(time.error());
        latest = std::max(latest, *time);
    }
    pages_.turn(page->size(), latest);
    return {};
}

Result<std::int64_t> FeedReader::take_kline(const Json& row, BarFold& fold) const {
    const auto kline = read_kline(row, fill("{}: kline", feed_.path));
    if (!kline) return std::unexpected(kline.error());
    if (!feed_.has_prices) return kline->time;
    const auto prices = read_candle(kline->row.subspan(1), "");
    if (!prices) return std::unexpected(prices.error());
    fold.add(kline->time, *prices);
    return kline->time;
}

Result<std::int64_t> FeedReader::read_time_of(const Json& row) const {
    if (!row.object()) return refuse_decoding(fill("{}: row is not a JSON object", feed_.path));
    const auto time = read_time(row[feed_.time], "", "");
    if (!time) return refuse_decoding(fill("{}: row has no integer `{}`", feed_.path, feed_.time));
    return time;
}

// Puts a row into its bar, and returns its time.
Result<std::int64_t> FeedReader::take_row(const Json& row, BarFold& fold) const {
    const Result<std::int64_t> time = feed_.time.empty() ? take_kline(row, fold) : read_time_of(row);
    if (!time) return time;
    // No earlier than what is wanted, for the time can be anything.
    const std::int64_t opened =
        feed_.is_stamped_at_end ? std::max(*time, asked_.since) - asked_.period.milliseconds : *time;
    for (const auto& [name, column] : feed_.columns) {
        const Result<double> value = read_real(find_value(row, name), "", "");
        if (value) fold.add(opened, column, *value);
    }
    return time;
}

}  // namespace

Result<Series> BinanceFutures::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto interval = find_kline_word(wanted.interval);
    if (!interval) return std::unexpected(interval.error());
    const std::int64_t now = now_in_milliseconds();
    // The bars that begin within what is wanted, each with all that was sampled while it lasted.
    const Asked asked{wanted.symbol,
                      *interval,
                      statistics_period(wanted.interval),
                      first_kline_start(wanted.since, wanted.interval),
                      wanted.until ? first_kline_start(*wanted.until, wanted.interval) : now,
                      now};

    std::vector<FeedReader> readers;
    for (const Feed& feed : kFeeds) {
        if (feed.has_prices || !bars_only) readers.emplace_back(feed, asked);
    }
    const auto ask = [&](std::size_t which, http::Pause pause) {
        const FeedReader& reader = readers[which];
        if (reader.has_next()) transfers.start(which, reader.next(address(reader.path())), pause);
    };
    BarFold fold(wanted.interval, asked.since, asked.until, kBinanceColumns, kAccruingColumn);
    for (std::size_t i = 0; i < readers.size(); ++i) ask(i, http::Pause());
    while (const auto ended = transfers.next()) {
        const Status taken = readers[ended->id].take(ended->answer, fold);
        if (!taken) return std::unexpected(taken.error());
        ask(ended->id, kPause);
    }
    return std::move(fold).finish();
}

Result<std::vector<std::string>> BinanceFutures::tickers(http::Transfers& transfers) const {
    return list_symbols<Contract>(address("/fapi/v1/exchangeInfo"), transfers);
}

}  // namespace torvex
