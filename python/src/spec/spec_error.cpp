// Faults of documents, as exceptions.
#include "python/src/spec/documents.h"

namespace torvex::python {

void raise_spec_error(const Refusal& refusal, const DocumentText* document) {
    std::vector<std::string> notes = refusal.notes();
    if (const std::vector<std::string> path = refusal.path(); !path.empty()) {
        notes.insert(notes.begin(),
                     document ? place_of(path, document->text, document->access) : place_of(path));
    }
    if (document && !document->advice.empty()) notes.emplace_back(document->advice);
    raise_with_notes(error_class(ErrorClass::SpecError), refusal.text(), notes);
}

}  // namespace torvex::python
