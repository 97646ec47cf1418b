// How the fields of each type are read, checked while their placeholders are open, and described.
#pragma once

#include "spec/document/holes.h"
#include "spec/language/node.h"

namespace torvex {

class Reader;

struct FieldTypeRow {
    FieldType type;
    std::string_view word;  // in descriptions

    // What an author wrote becomes the field's value.
    Result<FieldValue> (*read)(const Reader& reader, const WrittenField& field, const Json& written);

    // What a check asks of a placeholder that has no value, and what it reads instead, as an author would write
    // it: something that passes the tests of every tag by itself, so that what is around it can be built. Where
    // there is nothing, nothing is built. None of a type that looks for placeholders itself.
    std::optional<Demand> demand;
    std::string_view stand_in;

    Json (*schema)(const WrittenField& field);
};
const FieldTypeRow& row_of(FieldType type);

// The refusal of a value of the wrong kind.
std::unexpected<Refusal> refuse_type(const Json& found, std::string_view expected);

// --- pieces of a schema -----------------------------------------------------------------------------------

Json defined(std::string_view name);  // elsewhere in it
Json typed(std::string_view type);
Json list_of(Json items);

}  // namespace torvex
