// How to write what an author did not manage to, for the notes of refusals.
#pragma once

#include <span>
#include <string>

#include "spec/language/tag.h"

namespace torvex {

// What is meant by the unknown name of a tag or a field: one that is near, or one of another word.
std::string advice_on_unknown(std::string_view name, std::span<const std::string_view> known);

// What is meant by a text that names no tag, and stands where an expression should: "close > 100".
std::string advice_on_text(std::string_view text);

// A tag with the fields that it cannot do without: "`!sma {period: …}`".
std::string spelled_out(const Tag& tag);

// For a number in the place of a text.
inline constexpr const char* kNeedsQuotes = "a text that looks like a number needs quotes, as in \"000001\"";

}  // namespace torvex
