#include "evaluation/bar_doubts.h"

#include "base/text.h"

namespace torvex {
namespace {

constexpr Timestamp start_of(int year) {
    using namespace std::chrono;
    return {milliseconds(sys_days(std::chrono::year(year) / 1 / 1).time_since_epoch()).count()};
}
// Times that are given in another unit than milliseconds lie outside of these, all of them.
constexpr Timestamp kEarliest = start_of(1975), kLatest = start_of(2200);

class Inspection {
public:
    // What is no price, such as a funding rate, has times of its own.
    void take(const Snapshot& bar) {
        const Snapshot::Entry* priced = nullptr;
        std::optional<Timestamp> time;
        for (const Snapshot::Entry& entry : bar.entries()) {
            if (!entry.atom.candle) continue;
            if (!priced) priced = &entry;
            if (gap_.empty()) look_for_gap(*entry.atom.candle, entry.symbol);
            time = std::max(time, entry.atom.time);
        }
        ++bars_;
        if (!time) return;
        if (!first_) first_ = time;
        has_likely_time_ |= kEarliest <= *time && *time < kLatest;
        if (before_) compare(*priced, *time);
        before_ = &bar;
        series_ = priced;
        last_ = *time;
    }

    Doubts told() && {
        Doubts doubts;
        for (std::string* doubt : {&falling_, &repeated_, &gap_}) {
            if (!doubt->empty()) doubts.push_back(std::move(*doubt));
        }
        if (!first_ || has_likely_time_) return doubts;
        doubts.push_back(fill(
            "the times of the bars are no milliseconds since 1970: the first would be {}. A `datetime` has them as "
            "`int(stamp.timestamp() * 1000)`",
            first_->as_text()));
        return doubts;
    }

private:
    void look_for_gap(const Candle& candle, const std::optional<Symbol>& symbol) {
        const char* price = gap_in(candle);
        if (price) gap_ = doubt_about_gap(price, fill("bar {}{}", bars_, symbol ? " of " + symbol->str() : ""));
    }

    // Bars of one cadence lie one after the other. Those of several may come when each of them ends.
    void compare(const Snapshot::Entry& series, Timestamp now) {
        if (now > last_ || series.stream != series_->stream) return;
        if (now < last_ && falling_.empty()) {
            falling_ = fill(
                "the bars go back in time, from {} to {}. They are taken as they come, so the oldest has to be first",
                last_.as_text(), now.as_text());
        }
        if (now == last_ && repeated_.empty() && before_->find({series.symbol, series.stream})) {
            repeated_ = fill("two bars have the same time, {}: each of them counts", now.as_text());
        }
    }

    std::size_t bars_ = 0;
    const Snapshot* before_ = nullptr;         // the last with a time
    const Snapshot::Entry* series_ = nullptr;  // its first with prices
    Timestamp last_;                           // its time
    std::optional<Timestamp> first_;
    bool has_likely_time_ = false;
    std::string falling_, repeated_, gap_;
};

}  // namespace

Doubts doubts_about(std::span<const Snapshot> bars) {
    Inspection inspection;
    for (const Snapshot& bar : bars) inspection.take(bar);
    return std::move(inspection).told();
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

}  // namespace torvex
