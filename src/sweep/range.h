// Ranges as people write them for the axes of a grid: "20..200:20" is 20, 40 and so on up to 200, both ends
// included. Without a step it is 1, and one end with a fraction makes every value a real.
#pragma once

#include <string_view>

#include "base/json.h"

namespace torvex {

// The values of a range; none for a text that is no range. A range of more values than an axis may have is
// refused before any is made.
Result<Json::List> range_values(std::string_view text);

// Whether a text that is no range was probably meant as one: "5-10" or "10..5".
bool is_nearly_range(std::string_view text);

}  // namespace torvex
