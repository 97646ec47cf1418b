#include "python/src/toolkit/spec_error.h"

namespace torvex::python {

void raise_spec_error(const Refusal& refusal, const WrittenText& written, std::string_view advice) {
    std::vector<std::string> notes = written.notes_on(refusal);
    if (!advice.empty()) notes.emplace_back(advice);
    raise_with_notes(error_class(ErrorClass::SpecError), refusal.text(), notes);
}

}  // namespace torvex::python
