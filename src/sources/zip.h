// The text in a ZIP archive.
#pragma once

#include "base/error.h"

namespace torvex {

// The first file of an archive, which must be UTF-8 and at most 1 GiB long.
Result<std::string> unzip_text(std::string_view archive);

}  // namespace torvex
