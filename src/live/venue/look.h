// What can be seen of an account and a symbol without an order, in words for who has just made the key.
#pragma once

#include "live/venue/backend.h"

namespace torvex {

std::vector<std::string> look_at(VenueBackend& venue, const Symbol& symbol);

}  // namespace torvex
