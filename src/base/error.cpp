#include "base/error.h"

#include <ranges>

#include "base/text.h"

namespace torvex {

std::string Refusal::text() const {
    std::string text;
    for (const std::string& part : std::views::reverse(texts_)) text += part;
    return text;
}

void fail_equality(std::string_view message, std::string_view left, std::string_view right) {
    throw InvariantFailure(
        fill("assertion `left == right` failed: {}\n  left: {}\n right: {}", message, left, right));
}

}  // namespace torvex
