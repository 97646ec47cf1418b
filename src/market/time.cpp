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

}  // namespace torvex
