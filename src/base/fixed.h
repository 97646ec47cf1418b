// A real with a fixed number of digits after its point: 0.5 is "0.500" with three.
#pragma once

#include <cstdio>
#include <string>

namespace torvex {

inline std::string fixed(double value, int digits) {
    std::string text(std::snprintf(nullptr, 0, "%.*f", digits, value), '\0');
    std::snprintf(text.data(), text.size() + 1, "%.*f", digits, value);
    return text;
}

}  // namespace torvex
