// What kind of document a value is.
#pragma once

#include <optional>

#include "base/json.h"

namespace torvex {

enum class DocumentKind : std::uint8_t { single, pairs, basket, multi, portfolio };

std::string_view kind_name(DocumentKind kind);
std::optional<DocumentKind> kind_named(std::string_view name);

// The keys at the top decide. A document without `root`, which may always be left out, reads as multi.
DocumentKind detect_kind(const Json& document);

// The same for a strategy inside another document, where there are no portfolios.
DocumentKind detect_embedded_kind(const Json& strategy);

// The ready-made strategies, and whether a document is one: {ma_crossover: {fast: 10, slow: 50}}.
inline constexpr std::string_view kPresets[] = {"buy_and_hold", "ma_crossover", "rsi_reversal",
                                                "donchian_breakout", "keltner_breakout"};
bool is_preset(const Json& document);

}  // namespace torvex
