// The text in a ZIP archive.
#pragma once

#include <functional>

#include "base/error.h"

namespace torvex {

// The first file of an archive, which must be UTF-8 and at most 1 GiB long. That can take seconds, so that it
// is asked meanwhile whether to stop.
Result<std::string> unzip_text(std::string_view archive, const std::function<bool()>& should_stop);

}  // namespace torvex
