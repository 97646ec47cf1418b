// Documents in the tests of their language.
#pragma once

#include <gtest/gtest.h>

#include "base/text.h"
#include "spec/document/yaml.h"

namespace torvex {

inline Json document(std::string_view text) {
    const Result<Json> value = parse_yaml(text, "test");
    if (!value) throw std::invalid_argument(value.error().text());
    return *value;
}

// What came out, or why nothing did.
inline std::string outcome(const Result<Json>& result) {
    return result ? result->write() : result.error().text();
}

}  // namespace torvex
