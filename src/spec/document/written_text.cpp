/*
 * Loads a document and later turns the path of a fault into a line of its text or of an imported
 * file. place_of reads the `files_` that are handed to with_imports, so load has to run before
 * notes_on can look into imports.
 */
#include "spec/document/written_text.h"

#include "base/text.h"
#include "spec/document/brief.h"
#include "spec/document/lines.h"
#include "spec/document/rewrite.h"
#include "spec/document/yaml.h"

namespace torvex {

Result<Json> WrittenText::load(std::string_view label) {
    const Result<Json> document = parse_yaml(text_, label);
    if (!document) return document;
    if (access_) return with_imports(*document, *access_, files_);
    return rewritten(*document, [](std::string_view name, const Json&, const Place&) -> Replacement {
        if (name != "import") return std::nullopt;
        return refuse("!import is disabled for this caller (no `base_dir`/filesystem access was granted)");
    });
}

std::vector<std::string> WrittenText::notes_on(const Refusal& fault) const {
    std::vector<std::string> notes = fault.notes();
    const std::vector<std::string> path = fault.path();
    if (!path.empty()) notes.insert(notes.begin(), place_of(path));
    return notes;
}

std::string WrittenText::place_of(std::span<const std::string> path) const {
    const std::string steps = clipped(joined(path, "."), 200);
    WrittenAt found = find_written(text_, path);
    std::string directory = access_ ? access_->base : "", within;
    // Each round drops the steps already taken and goes on in the imported file, whose directory
    // is the base for its own imports. For `long.exit` with `long: !import trend.yml`, `exit` is
    // sought in trend.yml.
    while (found.steps < path.size() && !found.imported.empty()) {
        const auto file = files_.find(imported_path(directory, found.imported));
        // The place is then the line found last, in the text that names the import.
        if (file == files_.end()) break;
        path = path.subspan(found.steps);
        found = find_written(file->second.text, path);
        directory = directory_of(file->second.path);
        within = " of " + file->second.path;
    }
    return fill("at {}, line {}{}", steps, found.line, within);
}

}  // namespace torvex
