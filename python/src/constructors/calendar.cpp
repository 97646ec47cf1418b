// The calendar of the bar's time, and the schedules that follow from it.
#include "python/src/constructors/families.h"

namespace torvex::python {
namespace {

// Turns Python calls into handles over the time of a bar: numbers such as the hour, signals for
// kinds of day, and pulses where a calendar field changes. The templates share one path: they take
// the optional `source`, make atoms of it with atoms_of, and put a core chosen at compile time
// over them. `every` and `never` stand apart, since they read no source. The table at the end
// binds each instance to its Python name, signature and documentation, so one template serves many
// names.
template <CalendarField field>
AnySource calendar(Arguments& arguments) {
    return over(make::calendar(field), atoms_of(take_atoms(arguments)));
}
// The maker itself is the template argument here, not a field, because each kind of day has a core
// of its own that yields a bool. `is_weekday` and `is_weekend` differ in nothing but the maker
// that the table names.
template <OperatorOf<bool(Atom)> maker()>
AnySignal day_kind(Arguments& arguments) {
    return over(maker(), atoms_of(take_atoms(arguments)));
}
// Takes the same CalendarField as calendar but yields a signal, so one field serves two Python
// names: `week_of_year` gives the number and `weekly` the pulse where it changes.
template <CalendarField field>
AnySignal rollover(Arguments& arguments) {
    return over(make::rollover(field), atoms_of(take_atoms(arguments)));
}

// Counts bars and looks at no clock, so it takes no source and is rooted at Atom directly. With a
// period of 5 it fires on bars 4, 9 and 14, counted from 0.
AnySignal every(Arguments& arguments) {
    const auto period = arguments.take<std::uint64_t>();
    // Has to come before the maker: a period of 0 ends here as a ValueError and does not reach
    // make::every.
    check_periods({period});
    return over<Atom>(make::every(period));
}
// A constant over Atom, the same root that `every` has, so it fits the same slots without a
// source.
AnySignal never(Arguments&) { return Chain<Atom, bool>(Constant<Atom, bool>(false)); }

// What the documentation of every schedule ends with.
const std::string like_an_edge =
    "\n\nIt is False on the first bar, also where that begins a new one: there is nothing\n"
    "before it to compare with. Times are read as UTC. It goes by the bars\n"
    "that it is fed, and with `source=pick(\"BTC\")` by those of one of several symbols. The\n"
    "dates of a frame are not read: bars with times are `Atom(candle, time=milliseconds)`.\n\n"
    "A strategy of many symbols wants it without `source=`: it then goes by the time of\n"
    "the bar, whichever symbols trade on it. One symbol's own calendar lacks the days on\n"
    "which that symbol does, and ends with it.";

}  // namespace

Functions calendar_functions() {
    using enum CalendarField;
    // The names in angle brackets are enumerators brought in by `using enum`, so `year` means
    // CalendarField::year. like_an_edge is a std::string, which is what lets `+` join it to a
    // literal. It is built when the module loads, so this function must not be called from the
    // initialiser of a static object in another file.
    return {
        function<"year", "source=None", calendar<year>>(
            "Source: the Gregorian year of `atom.time` (UTC), or `None` if unset."),
        function<"month", "source=None", calendar<month>>(
            "Source: the Gregorian month (UTC), 1 (Jan) through 12 (Dec)."),
        function<"day", "source=None", calendar<day>>("Source: the day of the month (UTC), 1 through 31."),
        function<"hour", "source=None", calendar<hour>>("Source: the hour of the day (UTC), 0 through 23."),
        function<"minute", "source=None", calendar<minute>>("Source: the minute of the hour, 0 through 59."),
        function<"second", "source=None", calendar<second>>("Source: the second of the minute, 0 through 59."),
        function<"day_of_week", "source=None", calendar<day_of_week>>(
            "Source: ISO 8601 weekday (UTC), 1 (Monday) through 7 (Sunday)."),
        function<"day_of_year", "source=None", calendar<day_of_year>>(
            "Source: day of the year (UTC), 1 through 366."),
        function<"week_of_year", "source=None", calendar<week_of_year>>(
            "Source: ISO 8601 week of the year (UTC), 1 through 53."),
        function<"quarter", "source=None", calendar<quarter>>("Source: calendar quarter (UTC), 1 through 4."),
        function<"unix_seconds", "source=None", calendar<unix_seconds>>(
            "Source: Unix seconds since the epoch (as a float)."),
        function<"unix_millis", "source=None", calendar<unix_millis>>(
            "Source: Unix milliseconds since the epoch (as a float)."),
        function<"is_weekday", "source=None", day_kind<make::is_weekday>>(
            "Signal: true on Monday through Friday (UTC), false on Saturday/Sunday. `False` on\n"
            "bars whose `atom.time` is `None`."),
        function<"is_weekend", "source=None", day_kind<make::is_weekend>>(
            "Signal: true on Saturday/Sunday (UTC), false Monday through Friday. `False` on bars\n"
            "whose `atom.time` is `None`."),
        function<"every", "period", every>(
            "Signal: a pulse every `period` bars, the usual gate for `rebalance_on`.\n\n"
            "The first pulse closes a full block: `every(5)` fires on bar 4, counted from 0,\n"
            "and on every fifth bar after. `every(1)` is every bar.\n\n"
            "    strat.rebalance_on(torvex.every(20))"),
        function<"never", "", never>(
            "Signal: never true. The named way to opt out of `rebalance_on`, and of any\n"
            "other slot that takes a signal."),
        function<"hourly", "source=None", rollover<hour>>(
            "Signal: fires where the wall-clock hour rolls over — the spec's `!hourly`,\n"
            "sugar for `hour().changed()`." +
            like_an_edge),
        function<"daily", "source=None", rollover<day>>(
            "Signal: fires where the day of month rolls over — the spec's `!daily`, sugar\n"
            "for `day().changed()`." +
            like_an_edge),
        function<"weekly", "source=None", rollover<week_of_year>>(
            "Signal: fires where the ISO week number rolls over — the spec's `!weekly`,\n"
            "sugar for `week_of_year().changed()`." +
            like_an_edge),
        function<"monthly", "source=None", rollover<month>>(
            "Signal: fires where the month rolls over — the spec's `!monthly`, sugar for\n"
            "`month().changed()`." +
            like_an_edge),
        function<"quarterly", "source=None", rollover<quarter>>(
            "Signal: fires where the quarter rolls over — the spec's `!quarterly`, sugar\n"
            "for `quarter().changed()`." +
            like_an_edge),
        function<"annually", "source=None", rollover<year>>(
            "Signal: fires where the year rolls over — the spec's `!annually`, sugar for\n"
            "`year().changed()`." +
            like_an_edge),
    };
}

}  // namespace torvex::python
