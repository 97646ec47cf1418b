// Faults of documents, as exceptions.
#include "python/src/spec/documents.h"

namespace torvex::python {

void raise_spec_error(const Refusal& refusal, const DocumentText* document) {
    std::vector<std::string> notes = refusal.notes();
    if (document) {
        const std::vector<std::string> path = refusal.path();
        if (!path.empty()) notes.insert(notes.begin(), place_of(path, document->text, document->access));
        if (!document->advice.empty()) notes.emplace_back(document->advice);
    }
    raise_with_notes(error_class(ErrorClass::SpecError), refusal.text(), notes);
}

}  // namespace torvex::python
