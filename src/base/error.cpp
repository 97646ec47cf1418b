#include "base/error.h"

#include <algorithm>
#include <ranges>

#include "base/text.h"

namespace torvex {

bool Refusal::has_tags() const { return std::ranges::any_of(parts_, &Part::is_tag); }

std::string Refusal::text() const {
    std::string text;
    for (const auto& [part, is_tag] : std::views::reverse(parts_)) text += is_tag ? fill("!{} > ", part) : part;
    return text;
}

std::string Refusal::text_above_tags() const {
    Refusal rest = *this;
    std::vector<std::string> tags;
    for (; rest.parts_.back().is_tag; rest.parts_.pop_back()) tags.push_back("!" + rest.parts_.back().text);
    return tags.empty() ? text() : fill("{}\n  at: {}", rest.text(), joined(tags, " > "));
}

void fail_equality(std::string_view message, std::string_view left, std::string_view right) {
    throw InvariantFailure(
        fill("assertion `left == right` failed: {}\n  left: {}\n right: {}", message, left, right));
}

}  // namespace torvex
