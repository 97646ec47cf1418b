#include "base/text.h"

#include <charconv>
#include <cmath>
#include <cstdio>

namespace torvex {
namespace {

// The shortest digits of a finite magnitude, with the decimal point after the first `whole` of them.
struct Digits {
    std::string digits;
    int whole;
};

Digits shortest_digits(double magnitude) {
    char buffer[32];
    // The scientific form gives the shortest digits; the fixed form would print 1e23 as
    // 99999999999999991611392.
    const auto end =
        std::to_chars(buffer, buffer + sizeof buffer, magnitude, std::chars_format::scientific).ptr;
    const std::string_view written(buffer, end);
    const auto exponent_at = written.find('e');
    int exponent = 0;
    const char* digits_of_exponent = buffer + exponent_at + (written[exponent_at + 1] == '+' ? 2 : 1);
    std::from_chars(digits_of_exponent, end, exponent);

    std::string digits(1, written[0]);
    if (exponent_at > 2) digits += written.substr(2, exponent_at - 2);
    return {digits, exponent + 1};
}

std::string in_full(const Digits& number, std::string_view fraction_of_whole) {
    const auto& [digits, whole] = number;
    const int length = static_cast<int>(digits.size());
    if (whole <= 0) return "0." + std::string(-whole, '0') + digits;
    if (whole >= length) return digits + std::string(whole - length, '0') + std::string(fraction_of_whole);
    return digits.substr(0, whole) + "." + digits.substr(whole);
}

std::string with_exponent(const Digits& number) {
    std::string text(1, number.digits[0]);
    if (number.digits.size() > 1) text += "." + number.digits.substr(1);
    return text + "e" + std::to_string(number.whole - 1);
}

template <class Layout>
std::string laid_out(double value, Layout layout) {
    if (std::isnan(value)) return "NaN";
    const std::string sign = std::signbit(value) ? "-" : "";
    if (std::isinf(value)) return sign + "inf";
    return sign + layout(shortest_digits(std::fabs(value)));
}

// With a fraction, or with an exponent where the number is large or below `least_in_full`.
std::string marked_as_real(double value, double least_in_full) {
    const double magnitude = std::fabs(value);
    const bool in_digits = magnitude == 0.0 || (magnitude >= least_in_full && magnitude < 1e16);
    return laid_out(
        value, [&](const Digits& number) { return in_digits ? in_full(number, ".0") : with_exponent(number); });
}

template <class Number>
std::optional<Number> number_in(std::string_view text, auto... base) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base...);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

}  // namespace

std::string plain(double value) {
    return laid_out(value, [](const Digits& number) { return in_full(number, ""); });
}

std::string debug(double value) { return marked_as_real(value, 1e-4); }
std::string json(double value) { return marked_as_real(value, 1e-5); }

std::optional<std::uint64_t> unsigned_in(std::string_view text, int base) {
    return number_in<std::uint64_t>(text, base);
}
std::optional<std::int64_t> signed_in(std::string_view text) { return number_in<std::int64_t>(text); }
std::optional<double> real_in(std::string_view text) {
    const auto number = number_in<double>(text);
    return number && std::isfinite(*number) ? number : std::nullopt;  // the library also reads "inf"
}

std::string_view trimmed(std::string_view text) {
    static constexpr std::string_view spaces[] = {
        " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085", "\u00A0", "\u1680",
        "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
        "\u2009", "\u200A", "\u2028", "\u2029", "\u202F", "\u205F", "\u3000"};
    for (bool found = true; found;) {
        found = false;
        for (const std::string_view space : spaces) {
            if (text.starts_with(space)) text.remove_prefix(space.size()), found = true;
            if (text.ends_with(space)) text.remove_suffix(space.size()), found = true;
        }
    }
    return text;
}

std::string quoted(std::string_view text) {
    std::string result = "\"";
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        const bool second_control_block =
            byte == 0xC2 && i + 1 < text.size() && static_cast<unsigned char>(text[i + 1]) < 0xA0;
        if (byte == '"' || byte == '\\') {
            result += '\\';
            result += text[i];
        } else if (byte == '\t') {
            result += "\\t";
        } else if (byte == '\r') {
            result += "\\r";
        } else if (byte == '\n') {
            result += "\\n";
        } else if (byte < 0x20 || byte == 0x7F || second_control_block) {
            const int code = second_control_block ? static_cast<unsigned char>(text[++i]) : byte;
            char escape[16];
            std::snprintf(escape, sizeof escape, "\\u{%x}", code);
            result += escape;
        } else {
            result += text[i];
        }
    }
    return result + "\"";
}

std::string fill_texts(std::string_view pattern, std::initializer_list<std::string> arguments) {
    std::string text;
    for (const std::string& argument : arguments) {
        const auto slot = pattern.find("{}");
        text += pattern.substr(0, slot);
        text += argument;
        pattern.remove_prefix(slot + 2);
    }
    return text.append(pattern);
}

}  // namespace torvex
