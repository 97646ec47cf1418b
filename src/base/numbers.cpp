#include "base/numbers.h"

#include <charconv>
#include <clocale>
#include <cstdlib>

#include "base/text.h"

namespace torvex {
namespace {

// The library's own readers know no plus sign.
std::string_view without_plus(std::string_view text) {
    const bool has_plus = text.starts_with('+') && !text.starts_with("+-");
    return text.substr(has_plus ? 1 : 0);
}

// The nearest real, where from_chars only says that it is out of range.
double out_of_range(std::string_view text) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtod_l(std::string(text).c_str(), nullptr, plain);
}

}  // namespace

Result<double> parse_real(std::string_view text) {
    if (text.empty()) return refuse("cannot parse float from empty string");
    const std::string_view number = without_plus(text);
    const char* const last = number.data() + number.size();
    double value = 0.0;
    const auto [end, error] = std::from_chars(number.data(), last, value);
    // It also reads nan(1).
    if (end != last || number.ends_with(')') || error == std::errc::invalid_argument) {
        return refuse("invalid float literal");
    }
    return error == std::errc::result_out_of_range ? out_of_range(number) : value;
}

template <class T>
Result<T> parse_integer(std::string_view text) {
    if (text.empty()) return refuse("cannot parse integer from empty string");
    const std::string_view number = without_plus(text);
    const char* const last = number.data() + number.size();
    T value = 0;
    const auto [end, error] = std::from_chars(number.data(), last, value);
    if (end != last || error == std::errc::invalid_argument) return refuse("invalid digit found in string");
    if (error == std::errc::result_out_of_range) {
        return refuse(fill("number too {} to fit in target type", number.starts_with('-') ? "small" : "large"));
    }
    return value;
}
template Result<std::int64_t> parse_integer(std::string_view text);
template Result<std::uint64_t> parse_integer(std::string_view text);
template Result<std::uint32_t> parse_integer(std::string_view text);

std::optional<std::uint64_t> parse_digits(std::string_view digits, int base) {
    const char* const last = digits.data() + digits.size();
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(digits.data(), last, value, base);
    return end == last && error == std::errc() ? std::optional(value) : std::nullopt;
}

}  // namespace torvex
