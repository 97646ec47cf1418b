/*
 * Walks once through the bars in the order of feeding and words doubts about times that go back,
 * repeat or lie in unlikely years. Inspection keeps pointers into the bars, which must stay in
 * place until it is done. Its take() compares a bar with the last timed one before it puts the new
 * one in that place, and told() moves the texts out at the end. Doubts about rows are added where
 * the bars have several series.
 */
#include "evaluation/bar_doubts.h"

#include "base/text.h"
#include "evaluation/row_doubts.h"

namespace torvex {
namespace {

constexpr Timestamp start_of(int year) {
    using namespace std::chrono;
    // Midnight UTC on the first of January: 1971 gives 31,536,000,000.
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
            // An empty optional is less than any time, so an entry without one changes nothing,
            // and the latest time of the priced entries is the bar's.
            time = std::max(time, entry.atom.time);
        }
        has_several_ |= bar.size() > 1;
        // A bar without a time leaves the state alone, and the next timed one is compared with the
        // last that had one.
        if (!time) return;
        if (!first_) first_ = time;
        has_several_ |= series_ && series_->symbol != priced->symbol;
        has_likely_time_ |= is_likely(*time);
        if (before_) compare(*priced, *time);
        before_ = &bar;
        series_ = priced;
        last_ = *time;
    }

    bool has_several() const { return has_several_; }

    Doubts told() && {
        Doubts doubts;
        for (std::string* doubt : {&falling_, &repeated_}) {
            if (!doubt->empty()) doubts.push_back(std::move(*doubt));
        }
        // A single likely time is enough to show that the unit is right.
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
        // An empty text means that no such fault was met yet, so the first one stays.
        if (now < last_ && falling_.empty()) {
            falling_ = fill(
                "the bars go back in time, from {} to {}. They are taken as they come, so the oldest has to be first",
                last_.as_text(), now.as_text());
        }
        // The same time on another symbol is no repeat: the bar before must hold this very series.
        if (now == last_ && repeated_.empty() && before_->find({series.symbol, series.stream})) {
            repeated_ = fill("two bars have the same time, {}: each of them counts", now.as_text());
        }
    }

    const Snapshot* before_ = nullptr;         // the last with a time
    const Snapshot::Entry* series_ = nullptr;  // its first with prices
    Timestamp last_;                           // its time
    std::optional<Timestamp> first_;
    bool has_likely_time_ = false, has_several_ = false;  // series
    std::string falling_, repeated_;
};

}  // namespace

std::string place_of(std::size_t bar, const std::optional<Symbol>& symbol) {
    return fill("bar {}{}", bar, symbol ? " of " + symbol->str() : "");
}

// Seconds fail here: 1,700,000,000 read as milliseconds is still January 1970.
bool is_likely(Timestamp time) { return start_of(1975) <= time && time < start_of(2200); }

Doubts doubts_about(std::span<const Snapshot> bars) {
    Inspection inspection;
    for (const Snapshot& bar : bars) inspection.take(bar);
    const Doubts of_rows = inspection.has_several() ? doubts_about_rows(bars) : Doubts();
    Doubts doubts = std::move(inspection).told();
    doubts.insert(doubts.end(), of_rows.begin(), of_rows.end());
    return doubts;
}

// They do so on a Sunday, before the morning.
bool is_hour_again(Timestamp last, Timestamp now) {
    using namespace std::chrono;
    constexpr double hour = 3'600'000.0;
    const double back = time_between(now, last);
    // 01:00 after 01:59 is 59 minutes back and may be the hour again. Equal times, at a distance
    // of zero, pass this test too.
    if (back < 0.0 || back > hour || !is_likely(now)) return false;
    const sys_time<milliseconds> time{milliseconds(now.milliseconds)};
    const auto day = floor<days>(time);
    // Weekday and hour are read from the number as it stands, with no time zone applied, since the
    // times in question are local ones.
    return weekday(day) == Sunday && time - day < 4h;
}

}  // namespace torvex
