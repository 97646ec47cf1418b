// The placeholders that a loaded document still has, those of its default roots included.
#pragma once

#include "spec/document/root.h"

namespace torvex {

std::set<std::string> open_params(const Json& loaded, DocumentKind kind);

}  // namespace torvex
