#include "evaluation/bar_doubts.h"

#include <map>

#include "base/text.h"
#include "wallet/opening.h"

namespace torvex {
namespace {

constexpr Timestamp start_of(int year) {
    using namespace std::chrono;
    return {milliseconds(sys_days(std::chrono::year(year) / 1 / 1).time_since_epoch()).count()};
}

class Inspection {
public:
    // What is no price, such as a funding rate, has times of its own.
    void take(const Snapshot& bar) {
        const Snapshot::Entry* priced = nullptr;
        std::optional<Timestamp> time;
        for (const Snapshot::Entry& entry : bar.entries()) {
            if (!entry.atom.candle) continue;
            if (!priced) priced = &entry;
            time = std::max(time, entry.atom.time);
        }
        if (!time) return;
        if (!first_) first_ = time;
        has_likely_time_ |= is_likely(*time);
        if (before_) compare(*priced, *time);
        before_ = &bar;
        series_ = priced;
        last_ = *time;
    }

    Doubts told() && {
        Doubts doubts;
        for (std::string* doubt : {&falling_, &repeated_}) {
            if (!doubt->empty()) doubts.push_back(std::move(*doubt));
        }
        if (!first_ || has_likely_time_) return doubts;
        doubts.push_back(fill(
            "the times of the bars are no milliseconds since 1970: the first would be {}. Those of a date are "
            "`int(pandas.Timestamp(date).timestamp() * 1000)`",
            first_->as_text()));
        return doubts;
    }

private:
    // Bars of one cadence lie one after the other. Those of several may come when each of them ends.
    void compare(const Snapshot::Entry& series, Timestamp now) {
        if (now > last_ || series.stream != series_->stream || is_hour_again(last_, now)) return;
        if (now < last_ && falling_.empty()) {
            falling_ = fill(
                "the bars go back in time, from {} to {}. They are taken as they come, so the oldest has to be first",
                last_.as_text(), now.as_text());
        }
        if (now == last_ && repeated_.empty() && before_->find({series.symbol, series.stream})) {
            repeated_ = fill("two bars have the same time, {}: each of them counts", now.as_text());
        }
    }

    const Snapshot* before_ = nullptr;         // the last with a time
    const Snapshot::Entry* series_ = nullptr;  // its first with prices
    Timestamp last_;                           // its time
    std::optional<Timestamp> first_;
    bool has_likely_time_ = false;
    std::string falling_, repeated_;
};

std::string place_of(std::size_t bar, const std::optional<Symbol>& symbol) {
    return fill("bar {}{}", bar, symbol ? " of " + symbol->str() : "");
}

}  // namespace

bool is_likely(Timestamp time) { return start_of(1975) <= time && time < start_of(2200); }

Doubts doubts_about(std::span<const Snapshot> bars) {
    Inspection inspection;
    for (const Snapshot& bar : bars) inspection.take(bar);
    return std::move(inspection).told();
}

// They do so on a Sunday, before the morning.
bool is_hour_again(Timestamp last, Timestamp now) {
    using namespace std::chrono;
    const sys_time<milliseconds> time{milliseconds(now.milliseconds)};
    const auto day = floor<days>(time);
    const milliseconds back(last.milliseconds - now.milliseconds);
    return weekday(day) == Sunday && time - day < 4h && milliseconds(0) <= back && back <= 1h;
}

std::optional<Gap> find_gap(std::span<const Snapshot> bars, const SeriesSet* read) {
    for (std::size_t bar = 0; bar < bars.size(); ++bar) {
        for (const auto& [symbol, stream, atom] : bars[bar].entries()) {
            const char* price = atom.candle ? gap_in(*atom.candle) : nullptr;
            if (!price || (read && symbol && !read->reads(*symbol))) continue;
            return Gap{bar, doubt_about_gap(price, place_of(bar, symbol))};
        }
    }
    return std::nullopt;
}

std::optional<std::string> doubt_about_opens(std::span<const Snapshot> bars) {
    for (std::size_t bar = 0; bar < bars.size(); ++bar) {
        for (const auto& [symbol, stream, atom] : bars[bar].entries()) {
            if (!atom.candle || spans(*atom.candle, atom.candle->open)) continue;
            return doubt_about_open(*atom.candle, place_of(bar, symbol));
        }
    }
    return std::nullopt;
}

std::string doubt_about_open(const Candle& candle, std::string_view place) {
    return fill(
        "{} opens at {}, but trades from {} to {}: such an open counts as none, and orders that wait for it are refused. "
        "Mend such bars, or drop them",
        place, candle.open, candle.low, candle.high);
}

const char* find_gap(const Candle& candle) {
    if (!candle.has_price()) return nullptr;
    if (std::isnan(candle.close)) return "close";
    if (std::isnan(candle.open)) return "open";
    if (std::isnan(candle.high)) return "high";
    return std::isnan(candle.low) ? "low" : nullptr;
}

std::string doubt_about_gap(std::string_view price, std::string_view place) {
    return fill(
        "{} has prices, but its {} is NaN: whatever reads that has no value as long as it looks back on it. Mend "
        "such bars, or drop them",
        place, price);
}

Doubts doubts_about_closes(std::size_t outside, std::size_t bars, std::string_view symbol) {
    constexpr std::size_t few = 5;
    if (outside < few || 50 * outside < bars) return {};
    return {fill(
        "closes{} lie outside of the high and the low of their bars, {} of {} that were looked at, as adjusted ones do "
        "beside other prices that are not: orders fill at one kind, and are judged by the other. Adjust all four, or none",
        symbol.empty() ? "" : fill(" of {}", symbol), outside, bars)};
}

Doubts doubts_about_closes(std::span<const Snapshot> bars) {
    const std::size_t step = 1 + bars.size() / 256;  // there are many if any, so that some bars tell
    std::size_t looked_at = 0;
    std::map<Symbol, std::size_t> outside;
    for (std::size_t bar = 0; bar < bars.size(); bar += step, ++looked_at) {
        for (const auto& [symbol, stream, atom] : bars[bar].entries()) {
            if (symbol && atom.candle && !spans(*atom.candle, atom.candle->close)) ++outside[*symbol];
        }
    }
    for (const auto& [symbol, closes] : outside) {
        Doubts told = doubts_about_closes(closes, looked_at, symbol.str());
        if (!told.empty()) return told;
    }
    return {};
}

}  // namespace torvex
