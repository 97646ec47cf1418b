// Values that a document leaves open. `!param FAST`, or `!param {key: FAST, default: 10, type: integer}`, is
// given one for each run; `!undefined` marks what the author has not decided, and only a check accepts it.
#pragma once

#include "spec/document/holes.h"
#include "spec/document/rewrite.h"

namespace torvex {

using Params = Json::Object;  // values by the names of placeholders

// A number as a parameter. No value can hold one that is not finite: a mark stands for it, and the placeholder
// that reads it is refused.
Json number_param(double number);

// How a caller in Python gives a value: stated texts speak of a command line.
std::string params_in_python(std::string_view key);

// Gives every !param its value. What a value holds itself is not looked into.
Result<Json> bind_params(const Json& document, const Params& params);

// The same for a check: what stays open becomes a hole.
Result<Json> bind_params_for_check(const Json& document, const Params& params, Holes& holes);

// The value for a placeholder with this body, where one is given; its default does not count.
Replacement given_value(const Json& body, const Params& params);

}  // namespace torvex
