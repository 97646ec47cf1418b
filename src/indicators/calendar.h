// What the calendar says of the moment at which a bar opened, in UTC. A bar without a time, or one outside the
// years -9999 to 9999, has no calendar value.
#pragma once

#include "runtime/operator.h"

namespace torvex {

enum class CalendarField : std::uint8_t {
    year,
    quarter,
    month,
    week_of_year,  // the ISO week: the first days of January can lie in the last week of the year before
    day_of_year,
    day,
    day_of_week,  // from 1 for Monday to 7 for Sunday
    hour,
    minute,
    second,
    unix_seconds,
    unix_millis,
};

std::optional<double> calendar_value(CalendarField field, Timestamp time);

struct Calendar {
    using Step = double(Atom);
    static constexpr bool saves_value = false;
    static constexpr bool reads_time = true;
    CalendarField field;

    MaybeReal push(const Atom& atom) const {
        return atom.time ? MaybeReal(calendar_value(field, *atom.time)) : MaybeReal();
    }
};

struct IsWeekend {
    using Step = bool(Atom);
    static constexpr bool saves_value = false;
    static constexpr bool reads_time = true;

    MaybeBool push(const Atom& atom) const {
        const MaybeReal day = Calendar{CalendarField::day_of_week}.push(atom);
        return day ? MaybeBool(*day > 5.0) : MaybeBool();
    }
};

struct IsWeekday {
    using Step = bool(Atom);
    static constexpr bool saves_value = false;
    static constexpr bool reads_time = true;

    MaybeBool push(const Atom& atom) const {
        const MaybeBool weekend = IsWeekend{}.push(atom);
        return weekend ? MaybeBool(!*weekend) : MaybeBool();
    }
};

// The time itself, as the bar carries it: nothing is checked.
struct CurrentTime {
    using Step = Timestamp(Atom);
    static constexpr bool saves_value = false;
    static constexpr bool reads_time = true;

    std::optional<Timestamp> push(const Atom& atom) const { return atom.time; }
};

}  // namespace torvex
