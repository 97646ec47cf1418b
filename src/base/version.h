// The release, as Python and the schemas of documents name it.
#pragma once

#include <string_view>

namespace torvex {

inline constexpr std::string_view kVersion = "0.98.0";

}  // namespace torvex
