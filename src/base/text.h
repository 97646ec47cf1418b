// How values are written into messages, reprs and saved states.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

namespace torvex {

// A real in the shortest digits that read back as the same number, in three layouts:
std::string plain(double value);  // never an exponent, no fraction for whole numbers: 1, 0.5, 1e21 in full
std::string debug(double value);  // always a fraction or an exponent: 1.0, 1.5e-5, 1e16
std::string json(double value);   // as in a JSON document: 1.0, 0.00001, 1e-6; the value must be finite

// The text without the white space around it, Unicode's included.
std::string_view trimmed(std::string_view text);

// The text with its ASCII capitals made small.
std::string lower_case(std::string_view text);

// A text between double quotes, with quotes, backslashes and whatever a reader would not see escaped.
std::string in_quotes(std::string_view text);

inline std::string shown(std::string_view text) { return std::string(text); }
inline std::string shown(double value) { return plain(value); }
std::string shown(std::integral auto value) { return std::to_string(value); }

std::string fill_texts(std::string_view pattern, std::initializer_list<std::string> arguments);

// A message from its pattern: each "{}" is replaced by the next argument. Reals are shown in plain form.
template <class... Arguments>
std::string fill(std::string_view pattern, const Arguments&... arguments) {
    return fill_texts(pattern, {shown(arguments)...});
}

// The items between separators.
template <class Items>
std::string joined(const Items& items, std::string_view separator) {
    std::string text;
    std::string_view before;
    for (const auto& item : items) {
        text += before;
        text += item;
        before = separator;
    }
    return text;
}

}  // namespace torvex
