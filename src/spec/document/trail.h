// The tags that lead to a fault, in front of its text: "!ema > !rsi > period must be positive".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace torvex {

struct Trail {
    std::vector<std::string_view> tags;  // each with its "!"
    std::string_view message;
};
Trail split_trail(std::string_view text);

// The text with its tags on a line of their own: "period must be positive\n  at: !ema > !rsi".
std::string with_trail_below(std::string_view text);

}  // namespace torvex
