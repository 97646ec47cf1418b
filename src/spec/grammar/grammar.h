// The language of documents described for editors, forms and validators, all of it from the table of tags.
#pragma once

#include <vector>

#include "base/json.h"
#include "spec/language/tag.h"

namespace torvex {

// Every tag that an author may write: expressions, and then what documents hold beside them.
std::vector<const Tag*> described_tags();

// What a tag belongs to: "node" for expressions.
std::string_view group_name(const Tag& tag);

// What the grammar calls the types that expressions give: "scalar" for a real.
std::string_view output_name(PayloadType type);

// {"schema_version": 7, "tags": [...]}
Json grammar_descriptor();

// JSON Schemas of one expression and of a whole document, in the form in which a tag is an object with one key.
// They tell whether it is put together rightly, and not whether its types fit.
Json expression_schema();
Json document_schema();

}  // namespace torvex
