/*
 * Splits the leading tags from a message and can write them on a line below it. A Trail holds
 * views into the given text and must not outlive it.
 */
#include "spec/document/trail.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {
namespace {

bool is_tag(std::string_view text) {
    const auto belongs = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    };
    return text.size() > 1 && text[0] == '!' && std::ranges::all_of(text.substr(1), belongs);
}

}  // namespace

Trail split_trail(std::string_view text) {
    static constexpr std::string_view separator = " > ";
    Trail trail{{}, text};
    while (true) {
        const auto end = trail.message.find(separator);
        // Stops at the first piece that is no tag, so `fast > slow` stays whole. A lone `!ema`
        // without a separator is the message.
        if (end == text.npos || !is_tag(trail.message.substr(0, end))) return trail;
        trail.tags.push_back(trail.message.substr(0, end));
        trail.message.remove_prefix(end + separator.size());
    }
}

std::string with_trail_below(std::string_view text) {
    const auto [tags, message] = split_trail(text);
    return tags.empty() ? std::string(text) : fill("{}\n  at: {}", message, joined(tags, " > "));
}

}  // namespace torvex
