// Values in messages, which stay short whatever an author wrote.
#pragma once

#include "base/json.h"

namespace torvex {

// At most so many characters of a text.
std::string clipped(std::string_view text, std::size_t most);

// A value as JSON, as far as somebody would read it. An anchor can repeat a text a thousand times.
std::string brief(const Json& value);

}  // namespace torvex
