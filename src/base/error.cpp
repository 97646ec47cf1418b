#include "base/error.h"

#include <algorithm>
#include <ranges>

#include "base/text.h"

namespace torvex {

bool Refusal::has_tags() const { return std::ranges::find(parts_, Part::tag, &Part::kind) != parts_.end(); }

std::string Refusal::text() const {
    std::string text;
    for (const auto& [part, kind] : std::views::reverse(parts_)) {
        if (kind == Part::tag) text += fill("!{} > ", part);
        if (kind == Part::said) text += part;
    }
    return text;
}

std::string Refusal::text_above_tags() const {
    Refusal rest = *this;
    std::vector<std::string> tags;
    for (; rest.parts_.back().kind != Part::said; rest.parts_.pop_back()) {
        if (rest.parts_.back().kind == Part::tag) tags.push_back("!" + rest.parts_.back().text);
    }
    return tags.empty() ? text() : fill("{}\n  at: {}", rest.text(), joined(tags, " > "));
}

Refusal Refusal::with_tags_below() const {
    Refusal reworded(text_above_tags());
    for (std::string& note : notes()) reworded = std::move(reworded).noting(std::move(note));
    for (const std::string& step : std::views::reverse(path())) reworded = std::move(reworded).within_key(step);
    return reworded;
}

std::vector<std::string> Refusal::path() const {
    std::vector<std::string> path;
    for (const auto& [part, kind] : std::views::reverse(parts_)) {
        if (kind == Part::tag || kind == Part::key) path.push_back(part);
    }
    return path;
}

std::vector<std::string> Refusal::notes() const {
    std::vector<std::string> notes;
    for (const auto& [part, kind] : parts_) {
        if (kind == Part::note) notes.push_back(part);
    }
    return notes;
}

void fail_equality(std::string_view message, std::string_view left, std::string_view right) {
    throw InvariantFailure(
        fill("assertion `left == right` failed: {}\n  left: {}\n right: {}", message, left, right));
}

}  // namespace torvex
