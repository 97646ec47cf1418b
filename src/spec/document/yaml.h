// Reads the text of a document, which is YAML or JSON, into a value.
//
// A tag becomes an object with one key, so that nothing behind this knows of tags: !ema {period: 20} is the
// value {"ema": {"period": 20}}, and an author may write it either way.
#pragma once

#include "base/json.h"

namespace torvex {

// What one document may hold, in one text as after its files are put together. The limits are far beyond what
// people write, and let everything that walks over a document recurse. What an anchor repeats counts each time.
inline constexpr std::size_t kDeepestDocument = 256;  // values within values; a tag around one counts
inline constexpr std::size_t kMostValues = 1'000'000;
inline constexpr std::size_t kMostLetters = 10'000'000;

// `text` is UTF-8. `label` names it in messages, which begin with "label:line:column: ".
Result<Json> parse_yaml(std::string_view text, std::string_view label);

// What a scalar without quotes stands for, by the core schema of YAML 1.2: null, a boolean, a number, or else
// the text itself. `on` and `yes` are texts. Refuses the numbers that no value can hold, infinities and NaN.
Result<Json> plain_scalar(std::string_view text);

}  // namespace torvex
