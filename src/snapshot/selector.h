// A partial key into a snapshot: a part that is absent matches anything.
#pragma once

#include <optional>

#include "snapshot/symbol.h"

namespace torvex {

struct Selector {
    std::optional<Symbol> symbol;
    std::optional<StreamId> stream;

    bool is_empty() const { return !symbol && !stream; }

    // Whether an entry with these tags is one that the selector asks for.
    bool matches(const std::optional<Symbol>& entry_symbol, const std::optional<StreamId>& entry_stream) const {
        return (!symbol || symbol == entry_symbol) && (!stream || stream == entry_stream);
    }

    bool operator==(const Selector&) const = default;

    std::string debug() const;
};

}  // namespace torvex
