// A document's root is the series that it trades, and that its expressions read where they name no other.
#pragma once

#include <set>
#include <string>

#include "spec/document/kind.h"

namespace torvex {

struct RootKey {
    std::string_view key;           // in the document
    std::string_view symbol_param;  // the placeholder that names its symbol where the document does not
    bool is_found_in_input;         // where an input holds a single series

    // What a document without this root reads.
    Json default_tree() const;
};
inline constexpr std::string_view kFrequencyParam = "FREQ";
inline constexpr RootKey kRoot{"root", "SYMBOL", true}, kLeft{"left", "LEFT", false},
    kRight{"right", "RIGHT", false};
constexpr bool is_root(std::string_view key) {
    return key == kRoot.key || key == kLeft.key || key == kRight.key;
}

Json with_default_roots(const Json& document, DocumentKind kind);

// A root written out: a bare symbol stands for the pick of that symbol.
Json desugared_root(const Json& root);

// The symbols that the picks within a value name, those of its roots left out.
std::set<std::string> picked_symbols(const Json& value);

// The symbol that a root trades. `description` says in messages what document it is of: "single-asset".
Result<std::string> sole_symbol(const Json& root, const RootKey& key, std::string_view description);

}  // namespace torvex
