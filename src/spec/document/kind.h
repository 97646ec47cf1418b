// What kind of document a value is.
#pragma once

#include "base/json.h"

namespace torvex {

enum class DocumentKind : std::uint8_t { single, pairs, basket, multi, portfolio };

std::string_view kind_name(DocumentKind kind);

// The keys at the top decide. A document without `root`, which may always be left out, reads as multi.
DocumentKind detect_kind(const Json& document);

// The same for a strategy inside another document, where there are no portfolios.
DocumentKind detect_embedded_kind(const Json& strategy);

// Whether a document names a ready-made strategy, as {ma_crossover: {fast: 10, slow: 50}} does.
bool is_preset(const Json& document);

}  // namespace torvex
