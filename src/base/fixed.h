// A real with a fixed number of digits after its point: 0.5 is "0.500" with three. More than 30 tell nothing.
#pragma once

#include <algorithm>
#include <charconv>
#include <string>

namespace torvex {

inline std::string fixed(double value, std::size_t digits) {
    char text[400];  // the largest real has 309 before its point
    const int precision = static_cast<int>(std::min<std::size_t>(digits, 30));
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, precision).ptr};
}

}  // namespace torvex
