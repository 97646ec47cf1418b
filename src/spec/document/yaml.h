// Reads the text of a document, which is YAML or JSON, into a value.
//
// A tag becomes an object with one key, so that nothing behind this knows of tags: !ema {period: 20} is the value
// {"ema": {"period": 20}}, and an author may write it either way.
#pragma once

#include "base/json.h"

namespace torvex {

// What one document may hold once its files and its repeated anchors are put together. Both limits are far beyond
// any document that people write, and let everything that walks over one recurse.
inline constexpr std::size_t kDeepestDocument = 256;  // values inside values; a tag around one counts
struct DocumentSize {
    static constexpr std::size_t most = 1'000'000;

    std::size_t values = 0;

    // Whether there was room for as many more.
    bool grow(std::size_t by) { return (values += by) <= most; }
};

// `label` names the text in messages, which begin with "label:line:column: ". What is read counts towards `size`.
Result<Json> parse_yaml(std::string_view text, std::string_view label, DocumentSize& size);

// What a scalar without quotes stands for, by the core schema of YAML 1.2: null, a boolean, a number, or else the text
// itself. `on` and `yes` are texts. Refuses the numbers that no value can hold, infinities and NaN.
Result<Json> plain_scalar(std::string_view text);

}  // namespace torvex
