// `!import trend.yml`, or `!import {path: trend.yml, params: {FAST: 10}}`, stands for another file's document.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "base/json.h"

namespace torvex {

// The files that a document may read: paths begin at `base`, and no file outside `root` is opened.
struct ImportAccess {
    std::string base = ".";
    std::string root = base;
};

// Reads the text of a document and puts its imports in place. Where no access is granted they are refused, and
// nothing is opened. `label` names the text in messages.
Result<Json> load_document(std::string_view text, std::string_view label,
                           const std::optional<ImportAccess>& access);

// Where a document says what a path of keys and tags leads to: "at long.exit, line 3 of /strategies/trend.yml", or
// "at long.exit" where its text is no longer at hand.
std::string place_of(std::span<const std::string> path);
std::string place_of(std::span<const std::string> path, std::string_view text,
                     const std::optional<ImportAccess>& access);

}  // namespace torvex
