#include "evaluation/row_doubts.h"

#include <cmath>

#include "base/text.h"
#include "evaluation/series_memory.h"

namespace torvex {
namespace {

// The last bars of a series.
struct Trail {
    Selector series;
    std::size_t bars = 0, row = 0;  // how many there were, and where the last one was
    std::optional<Timestamp> time{}, time_before{};
    double open = 0.0, close = 0.0, close_before = 0.0;

    // Of a series that comes now and then: a shorter one whose bar has opened with its last, and ended elsewhere; and how
    // often that one then ended as the longer bar had told.
    Trail* shorter = nullptr;
    std::size_t foretold = 0;
    double little = 0.0;  // beside the way that it has gone: prices of two providers differ by as much

    void take(std::size_t in_row, const Atom& atom) {
        time_before = std::exchange(time, atom.time);
        close_before = std::exchange(close, atom.candle->close);
        open = atom.candle->open;
        row = in_row;
        ++bars;
    }
    double step() const { return time_before ? time_between(*time_before, *time) : 0.0; }
    std::string name() const {
        const std::string symbol = series.symbol ? series.symbol->str() : "";
        return series.stream ? fill("{} ({})", symbol, series.stream->str()) : symbol;
    }
};

// The ends of what lies beside each other.
struct Times {
    std::size_t series = 0;
    const Trail *earliest = nullptr, *latest = nullptr;

    void take(const Trail& trail) {
        if (series == 0 || *trail.time < *earliest->time) earliest = &trail;
        if (series == 0 || *latest->time < *trail.time) latest = &trail;
        ++series;
    }
};

class RowInspection {
public:
    void take(std::size_t row, const Snapshot& bar) {
        const Atom* timed = bar.timed_atom();
        const Timestamp now = timed && timed->time ? *timed->time : Timestamp();
        const Trail* front = nullptr;
        Times times;  // of those that go on with each row
        returned_.clear();
        for (const Snapshot::Entry& entry : bar.entries()) {
            if (!entry.atom.has_price()) continue;
            Trail& trail = trails_.of(entry);
            if (trail.bars > 0 && trail.row == row) continue;
            const bool goes_on = trail.bars > 0 && trail.row + 1 == row;
            const bool is_known = trail.time && trail.time == entry.atom.time;
            if (is_known && *trail.time < now) note_repeated(trail);
            if (!goes_on && trail.bars > 0) returned_.push_back(&trail);
            trail.take(row, entry.atom);
            if (!front) front = &trail;
            if (goes_on && !is_known && trail.time) times.take(trail);
        }
        if (times.series > 1) compare_times(*times.earliest, *times.latest);
        for (Trail* trail : returned_) look_ahead(*trail, row);
        if (!front) return;
        if (last_) compare_fronts(*last_, *front);
        last_ = front;
    }

    Doubts told() && {
        Doubts doubts;
        if (apart_ <= together_) apart_text_.clear();
        for (std::string* doubt : {&early_, &repeated_, &scattered_, &apart_text_}) {
            if (!doubt->empty()) doubts.push_back(std::move(*doubt));
        }
        return doubts;
    }

private:
    void note_repeated(const Trail& trail) {
        if (!repeated_.empty()) return;
        repeated_ = fill(
            "the bar of {} of {} comes again on the next row, as one does that is filled forward, and counts once more: an "
            "average of 20 days is one of 20 rows then. Leave a series out where it has no new bar; `latch` holds a value",
            trail.name(), trail.time->as_text());
    }

    void compare_times(const Trail& earliest, const Trail& latest) {
        constexpr double two_days = 2.0 * 86'400'000.0;
        const double distance = time_between(*earliest.time, *latest.time);
        const bool are_apart =
            distance >= two_days && distance > 1.5 * std::fmax(earliest.step(), latest.step());
        ++(are_apart ? apart_ : together_);
        if (!are_apart || !apart_text_.empty()) return;
        apart_text_ = fill(
            "bars of other days lie beside each other, such as that of {} of {} and that of {} of {}: `zip` puts together "
            "what begins on other dates. `pandas.concat` joins frames by their dates, with `axis=1`",
            earliest.name(), earliest.time->as_text(), latest.name(), latest.time->as_text());
    }

    // Rows of a long table: what has one time, and the same time before, lies one below the other.
    void compare_fronts(const Trail& last, const Trail& now) {
        const bool are_of_one_cadence =
            last.series.stream == now.series.stream && now.time_before && last.time_before == now.time_before;
        if (!scattered_.empty() || &last == &now || last.row == now.row || !are_of_one_cadence) return;
        if (last.time != now.time || last.time_before == last.time) return;
        scattered_ = fill(
            "the bars of {} and {} of {} come one after the other, and a strategy takes each for a moment of its own: put "
            "all of one time into one dict, as `help(Snapshot)` does",
            last.name(), now.name(), now.time->as_text());
    }

    // A longer bar that comes with the first of those which it spans knows how the last of them ends. It is asked when the next
    // one comes.
    void look_ahead(Trail& back, std::size_t row) {
        if (!early_.empty()) return;
        if (Trail* shorter = std::exchange(back.shorter, nullptr)) {
            const auto is_end = [&](double price) {
                return std::fabs(back.close_before - price) <= back.little;
            };
            const bool has_known = is_end(shorter->close) || is_end(shorter->close_before);
            back.foretold = has_known ? back.foretold + 1 : 0;
            if (back.foretold == kSurely) return note_early(back, *shorter);
            if (has_known && open_together(back, *shorter, row)) return;
        }
        for (Trail& other : trails_) {
            if (looks_left_ == 0 || open_together(back, other, row)) return;
            --looks_left_;
        }
    }
    // Whether a longer bar has just opened with a shorter one, and ended elsewhere.
    static bool open_together(Trail& one, Trail& other, std::size_t row) {
        Trail &longer = one.bars < other.bars ? one : other, &shorter = one.bars < other.bars ? other : one;
        const bool are_beside = other.row + 1 >= row && 3 * longer.bars < 2 * shorter.bars;
        const double little = std::fabs(longer.close - longer.open) / 8.0;
        const bool opened = std::fabs(longer.open - shorter.open) <= little,
                   ended = std::fabs(longer.close - shorter.close) <= little;
        if (!are_beside || !opened || ended) return false;
        longer.little = little;
        longer.shorter = &shorter;
        return true;
    }
    void note_early(const Trail& longer, const Trail& shorter) {
        early_ = fill(
            "the bars of {} come with the first of those of {} that they span, and tell already how the last one ends: rules "
            "know the future. They belong beside the last one, as days do beside hours that are joined by "
            "`days.index + pandas.Timedelta(\"23h\")`",
            longer.name(), shorter.name());
    }

    static constexpr std::size_t kSurely = 3;

    SeriesMemory<Trail> trails_;
    std::vector<Trail*> returned_;  // after a row without them
    const Trail* last_ = nullptr;   // the first of the last row with prices
    std::size_t looks_left_ = 1'000'000, apart_ = 0, together_ = 0;
    std::string early_, repeated_, scattered_, apart_text_;
};

}  // namespace

Doubts doubts_about_rows(std::span<const Snapshot> bars) {
    RowInspection inspection;
    for (std::size_t row = 0; row < bars.size(); ++row) inspection.take(row, bars[row]);
    return std::move(inspection).told();
}

}  // namespace torvex
