#include "market/time.h"

namespace torvex {

std::optional<DateTime> Timestamp::to_datetime() const {
    constexpr std::int64_t earliest = -377705116800'000, latest = 253402300799'999;
    if (milliseconds < earliest || milliseconds > latest) return std::nullopt;

    using namespace std::chrono;
    const sys_time<std::chrono::milliseconds> instant{std::chrono::milliseconds(milliseconds)};
    const sys_days day = floor<days>(instant);
    const hh_mm_ss time{instant - day};
    return DateTime{year_month_day(day),
                    day,
                    static_cast<int>(time.hours().count()),
                    static_cast<int>(time.minutes().count()),
                    static_cast<int>(time.seconds().count()),
                    static_cast<int>(time.subseconds().count())};
}

std::string Timestamp::as_text() const {
    const std::optional<DateTime> at = to_datetime();
    const int year = at ? static_cast<int>(at->date.year()) : -1;
    if (year < 0 || year > 9999) return std::to_string(milliseconds);

    std::string text = at->millisecond ? "0000-00-00T00:00:00.000" : "0000-00-00T00:00:00";
    const auto write_up_to = [&](std::size_t end, unsigned number) {
        for (; number > 0; number /= 10) text[--end] = static_cast<char>('0' + number % 10);
    };
    write_up_to(4, year);
    write_up_to(7, static_cast<unsigned>(at->date.month()));
    write_up_to(10, static_cast<unsigned>(at->date.day()));
    write_up_to(13, at->hour);
    write_up_to(16, at->minute);
    write_up_to(19, at->second);
    if (at->millisecond) {
        write_up_to(23, at->millisecond);
        text.erase(text.find_last_not_of('0') + 1);
    }
    return text + 'Z';
}

}  // namespace torvex
