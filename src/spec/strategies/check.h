// Looks a document through whose placeholders may have no values yet: what is wrong in it, and what each of
// them has to be.
#pragma once

#include "spec/document/holes.h"
#include "spec/document/kind.h"
#include "spec/document/placeholders.h"

namespace torvex {

struct DocumentCheck {
    DocumentKind kind;
    Holes holes;
    std::set<std::string> reads;  // the symbols that the document's expressions name
    bool is_built;                // also as a strategy, which needs to know more
};
Result<DocumentCheck> check_document(const Json& loaded, DocumentKind kind, const Params& params);

}  // namespace torvex
