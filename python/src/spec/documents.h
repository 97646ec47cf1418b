// Strategy documents in Python: the functions that take their text, and the classes of what these give.
#pragma once

#include "python/src/toolkit/classes.h"
#include "spec/strategies/check.h"
#include "spec/strategies/strategy_document.h"

namespace torvex::python {

// The text of a document, and what came with it.
struct DocumentText {
    Json loaded;
    DocumentKind kind;
    Params params;
    std::string_view advice;  // for the author, where the document cannot be read
};
inline constexpr char kDocumentParameters[] =
    "text, *, params=None, base_dir=None, kind=\"auto\", imports=True, import_root=None";
DocumentText take_document(Arguments& arguments);

// The value of a result, or a SpecError.
template <class T>
T value_or_spec_error(Result<T> result, std::string_view advice = "") {
    if (!result) raise(error_class(ErrorClass::SpecError), result.error().text() + std::string(advice));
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
