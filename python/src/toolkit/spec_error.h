// Faults of documents and of strategies, as exceptions.
#pragma once

#include "python/src/toolkit/errors.h"
#include "spec/document/written_text.h"

namespace torvex::python {

// Raises a SpecError whose message is stated. Its notes say where in the text the fault is, and what helps.
[[noreturn]] void raise_spec_error(const Refusal& refusal, const WrittenText& written);

// The value of a result, or a SpecError.
template <class T>
T value_or_spec_error(Result<T> result, const WrittenText& written) {
    if (!result) raise_spec_error(result.error(), written);
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace torvex::python
