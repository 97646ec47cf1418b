// The tags that lead to a fault, in front of its text: "!ema > !rsi > period must be positive".
#pragma once

#include <string_view>
#include <vector>

namespace torvex {

struct Trail {
    std::vector<std::string_view> tags;  // each with its "!"
    std::string_view message;
};
Trail split_trail(std::string_view text);

}  // namespace torvex
