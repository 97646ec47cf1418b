// Values that a document leaves open. `!param FAST`, or `!param {key: FAST, default: 10, type: integer}`, is
// given one for each run; `!undefined` marks what the author has not decided, and only a check accepts it.
//
// A template is what a strategy builds anew for each of its parts: for a symbol, or for a child of a portfolio.
// There `!slot SYM`, which is written like a `!param`, stands for what differs between them.
#pragma once

#include "spec/document/holes.h"
#include "spec/document/rewrite.h"

namespace torvex {

using Params = Json::Object;  // values by the names of placeholders

// A number as a parameter. No value can hold one that is not finite: a mark stands for it, and the placeholder
// that reads it is refused.
Json number_param(double number);

// A value as messages show it.
std::string shown_param(const Json& value);

// The number that a value is, whole or not; none for a text such as "NaN".
std::optional<double> number_in(const Json& value);

// How a caller in Python gives a value: stated texts speak of a command line.
std::string params_in_python(std::string_view key);

// Gives every !param its value. What a value holds itself is not looked into.
Result<Json> bind_params(const Json& document, const Params& params);

// The same for a check: what stays open becomes a hole.
Result<Json> bind_params_for_check(const Json& document, const Params& params, Holes& holes);

// The value for a placeholder with this body, where one is given; its default does not count.
Replacement given_value(const Json& body, const Params& params);

// Gives every !slot of a template its value.
Result<Json> fill_slots(const Json& tree, const Params& values);

// The same for a check: every !slot is a hole.
Json open_slots(const Json& tree);

// A text that a slot was given stays a word wherever it stands, and is no expression: a symbol may be called
// `max`. It is marked as one until it is read.
const Json* word_in(const Json& value);
Json with_plain_words(const Json& tree);

}  // namespace torvex
