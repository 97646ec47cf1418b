/*
 * Asks Yahoo's chart service for the bars of a symbol and turns its JSON into a Series.
 * Yahoo::bars finds the service's word for the interval, sends one request, and gives the decoded
 * document to read_bars. There the parallel lists become rows, are put on adjusted or raw prices,
 * settled by time, and lose a second row for the bar that is still running. Refusals that the
 * service words itself go through refuse_error, whether they come with a failed answer or inside a
 * good one.
 */
#include <algorithm>
#include <cmath>

#include "market/time.h"
#include "sources/answers.h"
#include "sources/providers.h"
#include "sources/times.h"

namespace torvex {
namespace {

// Our interval, then the word that goes into the request: "1w" is sent as "1wk". If find_word
// refuses an interval, bars returns that before it asks for anything.
constexpr Cadence kCadences[] = {{"1m", "1m"},   {"2m", "2m"},   {"5m", "5m"}, {"15m", "15m"}, {"30m", "30m"},
                                 {"60m", "60m"}, {"90m", "90m"}, {"1h", "1h"}, {"1d", "1d"},   {"5d", "5d"},
                                 {"1w", "1wk"},  {"1M", "1mo"},  {"3M", "3mo"}};

// The document of a chart: a list for each price, with null where a bar lacks it.
using Values = std::vector<std::optional<double>>;

// read_bars takes these members apart by position, not by name, so their order must stay: with
// high and low exchanged here, prices would be swapped without an error. The same holds for
// ChartResult and Chart.
struct Quote {
    Values open, high, low, close, volume;

    static constexpr const char* name = "struct ChartQuote";
    static constexpr auto fields() {
        return std::tuple{defaulted("open", &Quote::open), defaulted("high", &Quote::high),
                          defaulted("low", &Quote::low), defaulted("close", &Quote::close),
                          defaulted("volume", &Quote::volume)};
    }
};
struct AdjustedClose {
    Values adjclose;

    static constexpr const char* name = "struct ChartAdjclose";
    static constexpr auto fields() { return std::tuple{defaulted("adjclose", &AdjustedClose::adjclose)}; }
};
struct Indicators {
    std::vector<Quote> quote;
    std::vector<AdjustedClose> adjclose;

    static constexpr const char* name = "struct ChartIndicators";
    static constexpr auto fields() {
        return std::tuple{state("quote", &Indicators::quote), defaulted("adjclose", &Indicators::adjclose)};
    }
};
struct ChartResult {
    std::vector<std::int64_t> timestamp;
    Indicators indicators;
    Json meta;

    static constexpr const char* name = "struct ChartResult";
    static constexpr auto fields() {
        return std::tuple{defaulted("timestamp", &ChartResult::timestamp),
                          state("indicators", &ChartResult::indicators), defaulted("meta", &ChartResult::meta)};
    }
};
struct ChartError {
    std::string code, description;

    static constexpr const char* name = "struct YahooError";
    static constexpr auto fields() {
        return std::tuple{state("code", &ChartError::code), state("description", &ChartError::description)};
    }
};
struct Chart {
    std::optional<std::vector<ChartResult>> result;
    std::optional<ChartError> error;

    static constexpr const char* name = "struct Chart";
    static constexpr auto fields() {
        return std::tuple{defaulted("result", &Chart::result), defaulted("error", &Chart::error)};
    }
};
struct Document {
    Chart chart;

    static constexpr const char* name = "struct ChartResponse";
    static constexpr auto fields() { return std::tuple{state("chart", &Document::chart)}; }
};

// An unknown symbol gets a refusal of its own kind; the other codes are passed on in the text of a
// decoding refusal.
std::unexpected<Refusal> refuse_error(const ChartError& error) {
    if (error.code == "Not Found") return refuse_symbol(error.description);
    return refuse_decoding(fill("yahoo error {}: {}", error.code, error.description));
}

std::unexpected<Refusal> refuse_answer(const http::Response& response) {
    const auto document = read_body<Document>(response);
    // Status 429 is judged by the response alone, even if its body carries an error. So is a body
    // that cannot be read or that names no error.
    if (response.status == 429 || !document || !document->chart.error) return refuse_response(response);
    return refuse_error(*document->chart.error);
}

// Beside the close that the bars have stands the other one.
std::span<const std::string_view> further_columns(bool is_adjusted) {
    static constexpr std::string_view closes[] = {"adj_close", "raw_close"};
    // The flag is the offset: false gives adj_close, true gives raw_close. The names are static,
    // as the span that is returned only points at them.
    return std::span(closes).subspan(is_adjusted, 1);
}

// Splits and dividends move the earlier prices to the level of the later ones, and volumes against them.
Candle adjusted(const Candle& raw, double adjusted_close) {
    // Without two finite closes, or with a close of 0, there is no ratio, and the bar stays as it
    // was traded.
    if (!std::isfinite(adjusted_close) || !std::isfinite(raw.close) || raw.close == 0.0) return raw;
    const double ratio = adjusted_close / raw.close;
    // With a raw close of 100 and an adjusted one of 50 the ratio is 0.5: an open of 98 becomes
    // 49, and a volume of 1000 becomes 2000. A ratio of 0 keeps the volume, which could not be
    // divided by it.
    return {raw.open * ratio, raw.high * ratio, raw.low * ratio, adjusted_close,
            ratio == 0.0 ? raw.volume : raw.volume / ratio};
}

// The day of a time where the exchange is, whose clock is `ahead` of UTC now. Bars begin at midnight there, which
// is 23:00 by that clock if summer time has ended since.
std::optional<std::chrono::sys_days> local_day(std::int64_t time, std::chrono::seconds ahead) {
    using namespace std::chrono;
    // Times that are no date are turned away before any calendar arithmetic is done with them.
    if (!Timestamp{time}.to_datetime()) return std::nullopt;
    const auto local = sys_time<milliseconds>(milliseconds(time)) + ahead;
    const auto day = floor<days>(local);
    // A summer midnight at UTC-4 is 04:00 UTC. With a winter offset of -5 hours it reads as 23:00
    // of the day before, and so counts as the next day. Only 23:00 to the millisecond is moved; a
    // trade at 23:10 keeps its day.
    return local - day == hours(23) ? day + days(1) : day;
}

// Whether a time belongs to the bar that has begun before it.
bool is_within(std::int64_t bar, std::int64_t time, std::chrono::seconds ahead, Frequency interval) {
    using namespace std::chrono;
    using Unit = Frequency::Unit;
    const auto first = local_day(bar, ahead), last = local_day(time, ahead);
    if (!first || !last) return false;
    // Bars shorter than a day are measured by elapsed time, longer ones by calendar days at the
    // exchange.
    if (interval.unit < Unit::day) return time - bar < static_cast<std::int64_t>(interval.seconds()) * 1000;

    const sys_days begun = *first, day = *last;
    const auto count = static_cast<int>(interval.count);
    const auto month_of = [](sys_days of) {
        const year_month_day date(of);
        return date.year() / date.month();
    };
    // Compared as year and month, so that the length of months does not matter: a bar of 3 months
    // begun on 1 January takes in 31 March but not 1 April.
    if (interval.unit == Unit::month) return month_of(day) < month_of(begun) + months(count);
    // Counted from the Monday of the week, even if the bar began later: one begun on a Tuesday
    // goes back 1 day and on 7, and so ends before the next Monday.
    if (interval.unit == Unit::week) return day < begun - (weekday(begun) - Monday) + weeks(count);
    return day < begun + days(count);
}

// A bar that is still running comes in two rows. The last one has the time of the last trade and tells of what came
// after the other one, or else of the whole bar anew: then both open alike, and it reaches as far.
void join_running_bar(std::vector<BarRow>& rows, std::chrono::seconds ahead, Frequency interval) {
    if (rows.size() < 2) return;
    BarRow& bar = rows.end()[-2];
    const BarRow& running = rows.back();
    if (!is_within(bar.time, running.time, ahead, interval)) return;
    const auto& [open, high, low, close, volume] = running.candle;
    const Candle& so_far = bar.candle;
    // A row that opens alike and reaches at least as high and as low is the whole bar anew, whose
    // volume already contains the earlier one. Adding the two would count trades twice.
    const bool is_whole = open == so_far.open && high >= so_far.high && low <= so_far.low;
    // A bar with open 10, high 12, low 9 and volume 500, followed by a row of 11, 13, 11, 12.5 and
    // 40, becomes 10, 13, 9, 12.5 and 540. The time stays that of the bar's beginning.
    bar.candle = {so_far.open, std::max(so_far.high, high), std::min(so_far.low, low), close,
                  is_whole ? std::max(so_far.volume, volume) : so_far.volume + volume};
    // The other close must belong to the same moment as the close, which was just taken from the
    // last row.
    bar.further = running.further;
    rows.pop_back();
}

Result<Series> read_bars(const ChartResult& chart, const Wanted& wanted, bool is_adjusted) {
    const auto& [times, indicators, meta] = chart;
    if (indicators.quote.empty()) return refuse_decoding("indicators.quote empty");
    const auto& [open, high, low, close, volume] = indicators.quote.front();
    const std::size_t count = times.size();
    // The loop below uses one index for all five lists, so they must be as long as the times. With
    // no times, empty lists agree as well.
    if (std::ranges::any_of(std::array{&open, &high, &low, &close, &volume},
                            [&](const Values* values) { return values->size() != count; })) {
        return refuse_decoding(
            fill("quote array length mismatch: times={}, open={}, high={}, low={}, close={}, volume={}", count,
                 open.size(), high.size(), low.size(), close.size(), volume.size()));
    }

    const Values closes = indicators.adjclose.empty() ? Values() : indicators.adjclose.front().adjclose;
    std::vector<BarRow> rows;
    for (std::size_t i = 0; i < count; ++i) {
        // One null among the five drops the whole bar; nothing is filled in from its neighbours.
        if (!open[i] || !high[i] || !low[i] || !close[i] || !volume[i]) continue;
        const Candle raw{*open[i], *high[i], *low[i], *close[i], *volume[i]};
        // Adjusted closes may be absent, too few or null without costing the bar: they are then
        // marked as missing.
        const double adjusted_close = i < closes.size() ? closes[i].value_or(kMissing) : kMissing;
        const std::int64_t time = to_milliseconds(times[i]);
        rows.push_back(is_adjusted ? BarRow{time, adjusted(raw, adjusted_close), {raw.close}}
                                   : BarRow{time, raw, {adjusted_close}});
    }
    // Must come before the join, which looks at the last two rows alone and takes them to be in
    // order of time.
    settle(rows, &BarRow::time);
    std::int64_t seconds_ahead = 0;
    (void)load(meta["gmtoffset"], seconds_ahead);
    // The remainder keeps its sign and stays below a day either way, so -18000 remains as it is
    // and an absurd offset cannot overflow the sums of local_day.
    join_running_bar(rows, std::chrono::seconds(seconds_ahead % 86'400), wanted.interval);
    return series_of(std::move(rows), wanted, further_columns(is_adjusted));
}

}  // namespace

Result<Series> Yahoo::bars(const Wanted& wanted, http::Transfers& transfers) const {
    const auto interval = find_word(kCadences, wanted.interval);
    if (!interval) return std::unexpected(interval.error());
    // The service counts in seconds from 1970 on, hence the floor of 0. `until` is not included,
    // so the last second is the one before it: 1704067200000 gives 1704067199.
    const std::int64_t first = std::max<std::int64_t>(0, to_seconds(wanted.since)),
                       last = wanted.until ? std::max<std::int64_t>(0, to_seconds(*wanted.until) - 1)
                                           : to_seconds(now_in_milliseconds());
    // A beginning that is still ahead of now gives an empty series, without a request.
    if (last < first) return series_of({}, wanted, further_columns(is_adjusted));

    const http::Request request{address("/v8/finance/chart/") + http::path_segment(wanted.symbol),
                                {{"interval", *interval},
                                 {"period1", std::to_string(first)},
                                 {"period2", std::to_string(last)},
                                 {"includePrePost", "false"},
                                 {"events", "div,split"}},
                                {{"User-Agent", user_agent}}};
    const auto document = read_document<Document>(transfers.get(request), "chart JSON", refuse_answer);
    if (!document) return std::unexpected(document.error());
    const auto& [result, error] = document->chart;
    // An error goes before a result, should an answer hold both.
    if (error) return refuse_error(*error);
    if (!result || result->empty()) return refuse_decoding("chart.result missing");
    return read_bars(result->back(), wanted, is_adjusted);
}

Result<std::vector<std::string>> Yahoo::tickers(http::Transfers&) const {
    return refuse("yfinance does not support ticker enumeration");
}

}  // namespace torvex
