// Strategy documents in Python: the functions that take their text, and the classes of what these give.
#pragma once

#include "python/src/toolkit/classes.h"
#include "spec/document/imports.h"
#include "spec/strategies/check.h"
#include "spec/strategies/strategy_document.h"

namespace torvex::python {

// The text of a document, and what came with it.
struct DocumentText {
    std::string text;
    std::optional<ImportAccess> access;
    Params params;
    Json loaded = {};
    DocumentKind kind = {};
    std::string_view advice = {};  // for the author, where the document cannot be read
};
inline constexpr char kDocumentParameters[] =
    "text, *, params=None, base_dir=None, kind=\"auto\", imports=True, import_root=None";
DocumentText take_document(Arguments& arguments);

// Raises a SpecError whose message is stated. Its notes say where the fault is, by the text if there is one, and
// what helps.
[[noreturn]] void raise_spec_error(const Refusal& refusal, const DocumentText* document);

// The value of a result, or a SpecError.
template <class T>
T value_or_spec_error(Result<T> result, const DocumentText* document = nullptr) {
    if (!result) raise_spec_error(result.error(), document);
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// A placeholder without a value, and what it has to be.
struct SpecHole {
    HoleMark mark;
    Holes::Finding finding;
};

Functions load_functions();
Functions check_functions();
Functions grammar_functions();

template <>
const ClassRow& class_row<StrategyDocument>();
template <>
const ClassRow& class_row<DocumentCheck>();
template <>
const ClassRow& class_row<SpecHole>();

}  // namespace torvex::python
