// `!import trend.yml`, or `!import {path: trend.yml, params: {FAST: 10}}`, stands for another file's document.
#pragma once

#include <map>
#include <string>

#include "base/json.h"

namespace torvex {

// The files that a document may read: paths begin at `base`, and no file outside `root` is opened.
struct ImportAccess {
    std::string base = ".";
    std::string root = base;
};

struct ImportedFile {
    std::string path, text;  // the path without links
};
using ImportedFiles = std::map<std::string, ImportedFile>;  // by the paths that led to them

// The path that an import in a directory leads to.
std::string imported_path(const std::string& directory, const std::string& path);
std::string directory_of(const std::string& path);

// The document with every import in place. What was read for it is added to the files.
Result<Json> with_imports(const Json& document, const ImportAccess& access, ImportedFiles& files);

}  // namespace torvex
