// Counts what the program allocates, for code that must not allocate.
#pragma once

#include <cstddef>

namespace torvex {

std::size_t allocations();  // since the program began

}  // namespace torvex
