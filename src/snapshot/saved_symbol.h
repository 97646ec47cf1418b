// A symbol in saved states: its text.
#pragma once

#include "base/fields.h"
#include "snapshot/symbol.h"

namespace torvex {

inline Json save(const Symbol& symbol) { return symbol.str(); }
inline Status load(const Json& saved, Symbol& symbol, Reading = Reading::state) {
    std::string text;
    Status status = load(saved, text);
    if (status) symbol = Symbol(text);
    return status;
}

}  // namespace torvex
