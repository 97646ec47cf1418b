/*
 * Walks the document with its default roots filled in, using the rewriting pass only to visit: the
 * callback notes names and replaces nothing, so the result is dropped.
 */
#include "spec/document/open_params.h"

#include "spec/document/rewrite.h"

namespace torvex {

std::set<std::string> open_params(const Json& loaded, DocumentKind kind) {
    std::set<std::string> names;
    const auto note = [&](std::string_view tag, const Json& body, const Place&) -> Replacement {
        const std::string* name = body.text() ? body.text() : body["key"].text();
        if (tag == "param" && name) names.insert(*name);
        return std::nullopt;
    };
    (void)rewritten(with_default_roots(loaded, kind), note);
    return names;
}

}  // namespace torvex
