// Strategy documents in Python: the functions that take their text, and the classes of what these give.
#pragma once

#include "python/src/toolkit/classes.h"
#include "python/src/toolkit/spec_error.h"
#include "spec/strategies/check.h"
#include "spec/strategies/strategy_document.h"

namespace torvex::python {

// The text that a function is called with, and the files that it may import.
WrittenText written_text(std::string_view text, const std::optional<std::string>& base_dir, bool imports,
                         const std::optional<std::string>& import_root);

// A document that a function is called with, and what came with it.
struct GivenDocument {
    WrittenText written;
    Params params;
    Json loaded = {};
    DocumentKind kind = {};
};
inline constexpr char kDocumentParameters[] =
    "text, *, params=None, base_dir=None, kind=\"auto\", imports=True, import_root=None";
GivenDocument take_document(Arguments& arguments);

// Warns where no placeholder has one of these names: a misspelt one leaves the default in place.
void warn_of_unread(std::set<std::string> names, const Json& loaded, DocumentKind kind);

// A strategy, with the text that it was read from.
struct StrategySpec {
    StrategyDocument document;
    WrittenText written;
};

// A placeholder without a value, and what it has to be.
struct SpecHole {
    HoleMark mark;
    Holes::Finding finding;
};

Functions load_functions();
Functions check_functions();
Functions grammar_functions();
Functions overlap_functions();

Functions run_methods();  // of StrategySpec

template <>
const ClassRow& class_row<StrategySpec>();
template <>
const ClassRow& class_row<DocumentCheck>();
template <>
const ClassRow& class_row<SpecHole>();

}  // namespace torvex::python
