/*
 * Turns a user's words into the Wanted that a provider is asked for. from_words reads the interval
 * first, then both dates against one and the same today, and hands back the first refusal it
 * meets. A date goes through parse_date, which lowers its case, to find_day, where a fixed word, a
 * distance back from today and a calendar date are tried in turn. Intervals keep their case, since
 * m and M are different units.
 */
#include "sources/wanted.h"

#include <algorithm>
#include <array>

#include "base/numbers.h"
#include "base/text.h"
#include "base/unicode.h"

namespace torvex {
namespace {

using std::chrono::days;
using std::chrono::sys_days;

constexpr std::string_view kUnits = "mhdwM";  // in the order of Frequency::Unit

// "30d", "2w" or "2 w" as a number of days.
std::optional<days> parse_distance(std::string_view text) {
    const auto unit = text.find_first_of("dw");
    // The first d or w must end the text but for blanks, so "2 w" passes and "2 weeks" does not.
    if (unit == std::string_view::npos || !trimmed(text.substr(unit + 1)).empty()) return std::nullopt;
    const auto count = parse_integer<std::uint32_t>(trimmed(text.substr(0, unit)));
    if (!count || *count == 0) return std::nullopt;
    // Widened before it is multiplied, as 4294967295 weeks are more days than 32 bits hold.
    return days(std::int64_t{*count} * (text[unit] == 'w' ? 7 : 1));
}

// Year-month-day, or day-month-year.
std::optional<sys_days> parse_calendar_date(std::string_view text) {
    std::array<std::string_view, 3> parts;
    for (std::string_view& part : parts) {
        const bool is_last = &part == &parts.back();
        const auto end = std::min(text.find('-'), text.size());
        // The first two parts must end at a dash and the third at the end of the text, so exactly
        // two dashes pass.
        if (is_last != (end == text.size())) return std::nullopt;
        part = text.substr(0, end);
        text.remove_prefix(is_last ? end : end + 1);
    }
    // "31-01-2024" becomes 2024, 01, 31. "24-01-31" is swapped too and then fails, as its year has
    // two digits.
    if (parts[0].size() <= 2) std::swap(parts[0], parts[2]);
    if (parts[0].size() != 4) return std::nullopt;

    std::array<unsigned, 3> numbers;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto number = parse_integer<std::uint32_t>(parts[i]);
        if (!number || parts[i].starts_with('+')) return std::nullopt;
        numbers[i] = *number;
    }
    const auto [year, month, day] = numbers;
    // Checked while they are plain numbers, since chrono's month and day need not keep values
    // above 255. Days such as 30 February are left to ok().
    if (month > 12 || day > 31) return std::nullopt;
    const std::chrono::year_month_day date(std::chrono::year(static_cast<int>(year)), std::chrono::month(month),
                                           std::chrono::day(day));
    return date.ok() ? std::optional<sys_days>(date) : std::nullopt;
}

// The first day that the calendar knows.
constexpr sys_days kEarliest = std::chrono::year(-9999) / std::chrono::January / 1;

std::optional<sys_days> find_day(std::string_view text, sys_days today) {
    if (text == "today") return today;
    if (text == "yesterday") return today - days(1);
    if (text.ends_with("ago")) {
        const auto distance = parse_distance(text.substr(0, text.size() - 3));
        // A count of 32 bits can reach back millions of years, far beyond what a chrono year
        // holds.
        if (!distance || today - *distance < kEarliest) return std::nullopt;
        return today - *distance;
    }
    return parse_calendar_date(text);
}

std::int64_t in_milliseconds(sys_days day) { return std::chrono::milliseconds(day.time_since_epoch()).count(); }

}  // namespace

Result<Frequency> parse_interval(std::string_view written) {
    const std::string_view token = trimmed(written);
    if (token.empty()) return refuse("interval token is empty");
    // The unit is the last character as a whole, however many bytes it has, so that a refusal can
    // quote it unbroken.
    std::size_t unit_at = token.size() - 1;
    while (unit_at > 0 && !begins_character(token[unit_at])) --unit_at;
    const std::string_view digits = token.substr(0, unit_at), unit = token.substr(unit_at);
    const auto unknown_unit = [&] {
        return refuse(fill("interval {}: unknown unit {}", in_quotes(token), in_quotes(unit)));
    };
    if (unit.size() > 1) return unknown_unit();

    const Result<std::uint32_t> count = digits.empty() ? 1 : parse_integer<std::uint32_t>(digits);
    if (!count) return refuse(fill("invalid interval {}", in_quotes(token)));
    if (*count == 0) return refuse(fill("interval {}: multiplier must be positive", in_quotes(token)));
    // The place in kUnits is the value of the unit: "4h" finds h at 1, which gives the second unit
    // and a count of 4.
    const auto known = kUnits.find(unit[0]);
    if (known == std::string_view::npos) return unknown_unit();
    return Frequency{static_cast<Frequency::Unit>(known), *count};
}

Result<sys_days> parse_date(std::string_view token, sys_days today) {
    const auto day = find_day(lower_case(trimmed(token)), today);
    if (!day) return refuse(fill("invalid date {}", in_quotes(token)));
    return *day;
}

Result<Wanted> Wanted::from_words(std::string_view symbol, std::string_view interval, std::string_view since,
                                  std::optional<std::string_view> until) {
    auto cadence = parse_interval(interval);
    if (!cadence) {
        return std::unexpected(
            std::move(cadence.error())
                .noting("daily bars are \"1d\", hourly ones \"1h\", and monthly ones \"1M\""));
    }
    // Taken once, so that both dates count from the same day even if midnight passes in between.
    const auto today = std::chrono::floor<days>(std::chrono::system_clock::now());
    const auto first = parse_date(since, today);
    if (!first) return std::unexpected(first.error());
    Wanted wanted{std::string(symbol), *cadence, in_milliseconds(*first), std::nullopt};
    if (!until) return wanted;

    const auto end = parse_date(*until, today);
    if (!end) return std::unexpected(end.error());
    // The end itself is not included, so equal days would leave no bar. From "yesterday" until
    // "today" is one day.
    if (*end <= *first) return refuse(fill("until ({}) must be strictly after since ({})", *until, since));
    // Else the providers would be asked for what is still ahead, page after page.
    if (*end <= today) wanted.until = in_milliseconds(*end);
    return wanted;
}

}  // namespace torvex
