// What an author wrote: the text of a document, and those of the files that it imports, as they were read.
#pragma once

#include <optional>
#include <span>

#include "spec/document/imports.h"

namespace torvex {

class WrittenText {
public:
    // Where no access is granted imports are refused, and nothing is opened.
    explicit WrittenText(std::string_view text, std::optional<ImportAccess> access = ImportAccess())
        : text_(text), access_(std::move(access)) {}

    // The document with its imports in place. `label` names the text in messages.
    Result<Json> load(std::string_view label);

    // What helps with a fault in the document: where it is, "at long.exit, line 3 of /strategies/trend.yml", and
    // how to write what was meant.
    std::vector<std::string> notes_on(const Refusal& fault) const;

private:
    std::string place_of(std::span<const std::string> path) const;

    std::string text_;
    std::optional<ImportAccess> access_;
    ImportedFiles files_;
};

}  // namespace torvex
