// What a saved account has to hold beside being readable.
#pragma once

#include "base/fields.h"

namespace torvex {

// Refuses amounts that are no number, or infinite: such an account would take every order and never trade.
Status check_amounts(const Json& saved);

}  // namespace torvex
