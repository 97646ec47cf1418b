/*
 * Converts between the providers' times and milliseconds since 1970, and finds the bar a moment
 * belongs to. Conversions that would overflow stop at the limits of 64 bits, and rounding goes
 * down before 1970 as well, so that earlier moments fall into the right second or bar.
 */
#include "sources/times.h"

#include <array>
#include <chrono>
#include <cmath>
#include <limits>

#include "base/numbers.h"
#include "base/text.h"
#include "market/time.h"

namespace torvex {
namespace {

constexpr std::int64_t kLeast = std::numeric_limits<std::int64_t>::min(),
                       kMost = std::numeric_limits<std::int64_t>::max();

std::int64_t rounded_down(std::int64_t value, std::int64_t unit) {
    // The remainder takes the sign of the value: with a unit of 60, -1 leaves -1 and becomes -1 +
    // 1 - 60 = -60, while -60 leaves 0 and stays.
    const std::int64_t rest = value % unit;
    return value - rest - (rest < 0 ? unit : 0);
}

}  // namespace

std::int64_t now_in_milliseconds() {
    using namespace std::chrono;
    return floor<milliseconds>(system_clock::now().time_since_epoch()).count();
}

// Division alone rounds towards zero: -1500 / 1000 is -1, and the negative remainder makes it -2.
std::int64_t to_seconds(std::int64_t milliseconds) { return milliseconds / 1000 - (milliseconds % 1000 < 0); }

std::int64_t to_milliseconds(std::int64_t seconds) {
    std::int64_t milliseconds = 0;
    if (!__builtin_mul_overflow(seconds, 1000, &milliseconds)) return milliseconds;
    return seconds < 0 ? kLeast : kMost;
}

std::int64_t truncated(double value) {
    if (std::isnan(value)) return 0;
    // A cast out of range is undefined. 2^63 is one more than `kMost` and already too large,
    // whereas -2^63 still fits, so only one comparison includes its bound.
    if (value >= 0x1p63) return kMost;
    return value < -0x1p63 ? kLeast : static_cast<std::int64_t>(value);
}

std::int64_t bar_start(std::int64_t milliseconds, Frequency interval) {
    using Unit = Frequency::Unit;
    const bool follows_calendar = interval == Frequency{Unit::week, 1} || interval == Frequency{Unit::month, 1};
    // 1970 began on a Thursday, so weeks of fixed length would too, and months have no fixed
    // length. A moment without a date falls through to the fixed length below.
    if (const auto at = follows_calendar ? Timestamp{milliseconds}.to_datetime() : std::nullopt) {
        // The difference of weekdays lies between 0 and 6 days: Sunday, 4 January 1970, goes back
        // 6 to Monday, 29 December 1969.
        const std::chrono::sys_days monday = at->day - (std::chrono::weekday(at->day) - std::chrono::Monday),
                                    first_of_month = at->date.year() / at->date.month() / 1;
        const auto first = interval.unit == Unit::week ? monday : first_of_month;
        return std::chrono::milliseconds(first.time_since_epoch()).count();
    }
    return rounded_down(milliseconds, static_cast<std::int64_t>(interval.seconds()) * 1000);
}

Result<std::int64_t> parse_date_time(std::string_view text) {
    struct Part {
        std::string_view name;
        std::size_t digits;
        unsigned least, most;
        std::string_view before;
    };
    static constexpr Part parts[] = {{"year", 4, 0, 9999, ""},  {"month", 2, 1, 12, "-"},
                                     {"day", 2, 1, 31, "-"},    {"hour", 2, 0, 23, " "},
                                     {"minute", 2, 0, 59, ":"}, {"second", 2, 0, 59, ":"}};
    std::array<unsigned, std::size(parts)> numbers;
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        const auto& [name, digits, least, most, before] = parts[i];
        if (!text.starts_with(before)) return refuse("a character literal was not valid");
        const std::string_view written = text.substr(before.size(), digits);
        const auto number = parse_integer<std::uint32_t>(written);
        // The length is tested before the first character is read, so that an empty piece is not
        // indexed. A plus sign is no digit here.
        const bool is_whole = number && written.size() == digits && written[0] != '+';
        if (!is_whole || *number < least || *number > most) {
            return refuse(fill("the '{}' component could not be parsed", name));
        }
        numbers[i] = *number;
        text.remove_prefix(before.size() + digits);
    }
    if (!text.empty()) return refuse("unexpected trailing characters; the end of input was expected");
    const auto [year, month, day, hour, minute, second] = numbers;
    const std::chrono::year_month_day date(std::chrono::year(static_cast<int>(year)), std::chrono::month(month),
                                           std::chrono::day(day));
    // 30 February passes the limits of each part and is caught only here.
    if (!date.ok()) return refuse("day was not in range");
    const std::int64_t days = std::chrono::sys_days(date).time_since_epoch().count();
    // `1970-01-02 00:00:01` gives (86400 + 1) * 1000 = 86,401,000. Days before 1970 are negative,
    // and the signed 64-bit count carries that through.
    return (((days * 24 + hour) * 60 + minute) * 60 + second) * 1000;
}

}  // namespace torvex
