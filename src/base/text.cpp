/*
 * Lays out reals, trims and quotes texts, and fills the patterns of messages. A real passes
 * through laid_out, which settles NaN, infinity and the sign first, so that a layout sees nothing
 * but the digits of a finite magnitude. Whether those are written in full or with an exponent is
 * decided by the magnitude before the layout runs.
 */
#include "base/text.h"

#include <charconv>
#include <cmath>
#include <cstdio>

#include "base/unicode.h"

namespace torvex {
namespace {

// The shortest digits of a finite magnitude, with the decimal point after the first `whole` of them.
struct Digits {
    std::string digits;
    // May be zero or negative: 1500 is "15" with 4, and 0.05 is "5" with -1.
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
    // from_chars takes a minus but no plus, so a plus is stepped over: 1.5e+03 is read from "03",
    // 5e-02 from "-02".
    const char* digits_of_exponent = buffer + exponent_at + (written[exponent_at + 1] == '+' ? 2 : 1);
    std::from_chars(digits_of_exponent, end, exponent);

    std::string digits(1, written[0]);
    // Without a fraction the e stands at index 1, as in 5e-02. Otherwise the fraction lies between
    // the point at index 1 and the e.
    if (exponent_at > 2) digits += written.substr(2, exponent_at - 2);
    return {digits, exponent + 1};
}

std::string in_full(const Digits& number, std::string_view fraction_of_whole) {
    const auto& [digits, whole] = number;
    const int length = static_cast<int>(digits.size());
    if (whole <= 0) return "0." + std::string(-whole, '0') + digits;
    // 1500 pads "15" with two zeros. Zero itself comes here too, as the digit "0" with one whole
    // place.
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
    // signbit sees the sign of -0.0, which a comparison with zero would miss.
    const std::string sign = std::signbit(value) ? "-" : "";
    if (std::isinf(value)) return sign + "inf";
    return sign + layout(shortest_digits(std::fabs(value)));
}

// With a fraction, or with an exponent where the number is large or below `least_in_full`.
std::string marked_as_real(double value, double least_in_full) {
    const double magnitude = std::fabs(value);
    // Zero lies below `least_in_full`, but is written 0.0 and not with an exponent.
    const bool in_digits = magnitude == 0.0 || (magnitude >= least_in_full && magnitude < 1e16);
    return laid_out(
        value, [&](const Digits& number) { return in_digits ? in_full(number, ".0") : with_exponent(number); });
}

}  // namespace

std::string plain(double value) {
    return laid_out(value, [](const Digits& number) { return in_full(number, ""); });
}

// The two differ between their limits: 0.00002 is 2e-5 here and 0.00002 in json.
std::string debug(double value) { return marked_as_real(value, 1e-4); }
std::string json(double value) { return marked_as_real(value, 1e-5); }

std::string_view trimmed(std::string_view text) {
    const auto is_plain = [](char character) { return character > ' ' && character < 0x7F; };
    // White space is a blank, an ASCII control or a character of several bytes, whose bytes are
    // all above 0x7F. With neither end like that, the table needs no search.
    if (!text.empty() && is_plain(text.front()) && is_plain(text.back())) return text;

    static constexpr std::string_view spaces[] = {
        " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085", "\u00A0", "\u1680",
        "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
        "\u2009", "\u200A", "\u2028", "\u2029", "\u202F", "\u205F", "\u3000"};
    // A space found late in the table can uncover one that stands earlier in it, as a tab before a
    // blank does, so passes go on until one finds nothing.
    for (bool found = true; found;) {
        found = false;
        for (const std::string_view space : spaces) {
            if (text.starts_with(space)) text.remove_prefix(space.size()), found = true;
            if (text.ends_with(space)) text.remove_suffix(space.size()), found = true;
        }
    }
    return text;
}

std::string lower_case(std::string_view text) {
    std::string lower(text);
    for (char& letter : lower) {
        if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
    }
    return lower;
}

std::string in_quotes(std::string_view text) {
    // The length is given because the view would otherwise end before the \0. Each letter stands
    // at the index of the character it escapes.
    static constexpr std::string_view escaped("\"\\\t\r\n\0", 6), letters = "\"\\trn0";
    std::string result = "\"";
    while (!text.empty()) {
        const Character next = first_character(text).value_or(Character{U'?', 1});  // a stray byte stays
        if (const auto known = escaped.find(text[0]); known != std::string_view::npos) {
            result += '\\';
            result += letters[known];
        } else if (is_visible(next.code)) {
            result += text.substr(0, next.bytes);
        } else {
            char escape[16];
            std::snprintf(escape, sizeof escape, "\\u{%x}", static_cast<unsigned>(next.code));
            result += escape;
        }
        text.remove_prefix(next.bytes);
    }
    return result + "\"";
}

std::string fill_texts(std::string_view pattern, std::initializer_list<std::string> arguments) {
    std::string text;
    for (const std::string& argument : arguments) {
        const auto slot = pattern.find("{}");
        // Each argument needs a slot of its own. The search goes on behind the slot just filled,
        // so a "{}" within an argument stays as it is.
        text += pattern.substr(0, slot);
        text += argument;
        pattern.remove_prefix(slot + 2);
    }
    return text.append(pattern);
}

}  // namespace torvex
