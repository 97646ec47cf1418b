// Numbers out of texts, as people and providers write them. The whole text is the number: a sign, digits, and
// for a real a point, an exponent, or inf, infinity and nan in any case. Refusals say what is wrong with the
// text.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/error.h"

namespace torvex {

// A real beyond the range of double is infinite or zero.
Result<double> parse_real(std::string_view text);

template <class T>
Result<T> parse_integer(std::string_view text);
extern template Result<std::int64_t> parse_integer(std::string_view text);
extern template Result<std::uint64_t> parse_integer(std::string_view text);
extern template Result<std::uint32_t> parse_integer(std::string_view text);

// Digits of another base, without a sign.
std::optional<std::uint64_t> parse_digits(std::string_view digits, int base);

}  // namespace torvex
