// The types that an author may declare for a placeholder, and the values that fit them.
#pragma once

#include <optional>

#include "base/json.h"

namespace torvex {

enum class ParamType : std::uint8_t { boolean, integer, numeric, string, symbol, frequency };

std::string_view type_name(ParamType type);

// The body's `type`: absent or null declares nothing.
Result<std::optional<ParamType>> parse_declaration(const Json& declared);

// The value as one of the type, or why it is none: "is declared `integer`, but 3.5 is not a whole number".
Result<Json> coerced(ParamType type, const Json& value);

}  // namespace torvex
