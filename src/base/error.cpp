#include "base/error.h"

#include "base/text.h"

namespace torvex {

std::string Refusal::text() const {
    std::string text;
    for (auto place = trail_.rbegin(); place != trail_.rend(); ++place) text += *place;
    return text + reason_;
}

void fail_equality(std::string_view message, std::string_view left, std::string_view right) {
    throw InvariantFailure(
        fill("assertion `left == right` failed: {}\n  left: {}\n right: {}", message, left, right));
}

}  // namespace torvex
