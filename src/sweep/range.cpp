/*
 * Turns a text like LOW..HIGH:STEP into the list of its numbers. `range_values` splits the text,
 * reads the parts as whole numbers or as reals, and expands them with the function for that type.
 * A text that is no range gives an empty list, not an error; only too many values are refused, and
 * they are counted before the list is filled.
 */
#include "sweep/range.h"

#include <cmath>
#include <optional>

#include "base/numbers.h"
#include "base/text.h"

namespace torvex {
namespace {

constexpr std::uint64_t kMostValues = 1'000'000;

struct Written {
    std::string_view low, high;
    std::optional<std::string_view> step;
};

// The parts of LOW..HIGH:STEP.
std::optional<Written> split(std::string_view text) {
    const auto colon = text.find(':');
    const std::string_view span = text.substr(0, colon);
    const auto dots = span.find("..");
    if (dots == span.npos) return std::nullopt;
    Written written{trimmed(span.substr(0, dots)), trimmed(span.substr(dots + 2)), {}};
    if (colon != text.npos) written.step = trimmed(text.substr(colon + 1));
    if (written.low.empty() || written.high.empty()) return std::nullopt;
    return written;
}

template <class T>
struct Ends {
    T low, high, step;
};

template <class T>
std::optional<Ends<T>> read(const Written& written, Result<T> (*parse)(std::string_view)) {
    // A missing step is 1, but one that is written and cannot be read makes the whole range
    // unreadable.
    const Result<T> low = parse(written.low), high = parse(written.high),
                    step = written.step ? parse(*written.step) : T{1};
    if (!low || !high || !step) return std::nullopt;
    return Ends<T>{*low, *high, *step};
}

Status expect_few(std::string_view text, double count) {
    if (count <= static_cast<double>(kMostValues)) return {};
    return refuse(fill(
        "`{}` expands to {} grid points, over the {} an axis may hold. Widen the step or narrow the range.",
        text, count, kMostValues));
}

Result<Json::List> whole_values(std::string_view text, const Ends<std::int64_t>& ends) {
    // Must come before the casts below, which would turn a negative step or distance into a huge
    // one.
    if (ends.step <= 0 || ends.high < ends.low) return {};
    // Without a sign no distance is too large.
    const std::uint64_t low = ends.low, high = ends.high, step = ends.step, steps = (high - low) / step;
    // One is added as a real, because the full span of 64 bits in steps of 1 would wrap to 0 as an
    // integer.
    if (Status status = expect_few(text, static_cast<double>(steps) + 1.0); !status) {
        return std::unexpected(std::move(status.error()));
    }
    Json::List values;
    // The last value may fall short of the end: 20..200:50 has 180 / 50 = 3 steps and gives 20,
    // 70, 120 and 170.
    for (std::uint64_t i = 0; i <= steps; ++i) values.push_back(static_cast<std::int64_t>(low + i * step));
    return values;
}

Result<Json::List> real_values(std::string_view text, const Ends<double>& ends) {
    const auto& [low, high, step] = ends;
    if (!std::isfinite(low) || !std::isfinite(high) || !std::isfinite(step)) return {};
    if (step <= 0.0 || low > high) return {};
    // If the distance overflows, the count is infinite and is refused here as well.
    if (Status status = expect_few(text, std::floor((high - low) / step) + 1.0); !status) {
        return std::unexpected(std::move(status.error()));
    }
    // The sum may end a hair above the last value that was meant.
    const double last = high + 1e-9 * step;
    Json::List values{low};
    // Without the first condition a step too small to change the value, such as 1 at 1e16, would
    // loop forever. The slack matters for 0..0.3:0.1, where the sum ends at 0.30000000000000004.
    for (double value = low; value + step > value && value + step <= last;) values.push_back(value += step);
    return values;
}

}  // namespace

Result<Json::List> range_values(std::string_view text) {
    const std::optional<Written> written = split(text);
    if (!written) return {};
    // The ends alone choose the type. The step must then be readable as that type, so 1..2:0.5
    // gives no values.
    const bool has_whole_ends =
        parse_integer<std::int64_t>(written->low) && parse_integer<std::int64_t>(written->high);
    if (has_whole_ends) {
        const auto ends = read<std::int64_t>(*written, parse_integer<std::int64_t>);
        return ends ? whole_values(text, *ends) : Json::List();
    }
    const auto ends = read<double>(*written, parse_real);
    return ends ? real_values(text, *ends) : Json::List();
}

bool is_nearly_range(std::string_view text) {
    const bool has_only_numbers = text.find_first_not_of("0123456789.:-+ ") == text.npos;
    // A lone number such as -5 has only allowed characters too, but it is a value of its own.
    return has_only_numbers && !text.empty() && !parse_real(text);
}

}  // namespace torvex
