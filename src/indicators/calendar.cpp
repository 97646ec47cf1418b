#include "indicators/calendar.h"

namespace torvex {
namespace {

using std::chrono::sys_days;

int iso_weekday(sys_days day) { return static_cast<int>(std::chrono::weekday(day).iso_encoding()); }

int day_of_year(sys_days day) {
    const sys_days new_year = std::chrono::year_month_day(day).year() / std::chrono::January / 1;
    return static_cast<int>((day - new_year).count()) + 1;
}

// A week belongs to the year of its Thursday.
int iso_week(sys_days day) {
    const sys_days thursday = day + std::chrono::days(4 - iso_weekday(day));
    return (day_of_year(thursday) - 1) / 7 + 1;
}

std::int64_t unix_seconds(const DateTime& at) {
    const std::int64_t days = at.day.time_since_epoch().count();
    return days * 86400 + at.hour * 3600 + at.minute * 60 + at.second;
}

std::int64_t read(CalendarField field, const DateTime& at) {
    const auto month = static_cast<unsigned>(at.date.month());
    switch (field) {
        case CalendarField::year:
            return static_cast<int>(at.date.year());
        case CalendarField::quarter:
            return (month - 1) / 3 + 1;
        case CalendarField::month:
            return month;
        case CalendarField::week_of_year:
            return iso_week(at.day);
        case CalendarField::day_of_year:
            return day_of_year(at.day);
        case CalendarField::day:
            return static_cast<unsigned>(at.date.day());
        case CalendarField::day_of_week:
            return iso_weekday(at.day);
        case CalendarField::hour:
            return at.hour;
        case CalendarField::minute:
            return at.minute;
        case CalendarField::second:
            return at.second;
        case CalendarField::unix_seconds:
            return unix_seconds(at);
        case CalendarField::unix_millis:
            return unix_seconds(at) * 1000 + at.millisecond;
    }
    throw InvariantFailure("unknown calendar field");
}

}  // namespace

std::optional<double> calendar_value(CalendarField field, Timestamp time) {
    const std::optional<DateTime> at = time.to_datetime();
    return at ? std::optional(static_cast<double>(read(field, *at))) : std::nullopt;
}

}  // namespace torvex
