#include "python/src/toolkit/spec_error.h"

namespace torvex::python {

void raise_spec_error(const Refusal& refusal, const WrittenText& written) {
    raise_with_notes(error_class(ErrorClass::SpecError), refusal.text(), written.notes_on(refusal));
}

}  // namespace torvex::python
