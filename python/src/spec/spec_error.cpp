// Faults of documents, as exceptions.
#include "python/src/spec/documents.h"

namespace torvex::python {

void raise_spec_error(const Refusal& refusal, const WrittenText& written, std::string_view advice) {
    std::vector<std::string> notes = refusal.notes();
    const std::vector<std::string> path = refusal.path();
    if (!path.empty()) notes.insert(notes.begin(), written.place_of(path));
    if (!advice.empty()) notes.emplace_back(advice);
    raise_with_notes(error_class(ErrorClass::SpecError), refusal.text(), notes);
}

}  // namespace torvex::python
