// The values of single fields, for the reader.
#pragma once

#include "spec/document/holes.h"
#include "spec/language/node.h"

namespace torvex {

// The refusal of a value of the wrong kind.
std::unexpected<Refusal> refuse_type(const Json& found, std::string_view expected);

// A constant: a number, a text, a boolean or a list of numbers. Its numbers become reals.
Result<Json> read_literal(const Json& written);

// Any field whose value is written out: no expression and no list of them.
Result<Json> read_scalar(const TagField& field, const Json& written);

// What a field is that the author leaves out: its default, or nothing, or a refusal.
Result<Node::Value> left_out(const TagField& field);
Node::Value absent(const TagField& field);

// What a field demands of a placeholder that has no value, and what stands for it. That passes the tests of
// every tag by itself, so that a check can build what is around it.
Demand demanded_by(const TagField& field);
Node::Value stand_in(const TagField& field, const Json& hole);

}  // namespace torvex
