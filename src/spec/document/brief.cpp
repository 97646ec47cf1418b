/*
 * Shortens text for messages, cutting only where a UTF-8 character begins.
 */
#include "spec/document/brief.h"

#include "base/unicode.h"

namespace torvex {

std::string clipped(std::string_view text, std::size_t most) {
    for (std::size_t i = 0, characters = 0; i < text.size(); ++i) {
        // "abcd" with `most` 3 gives "abc…": the ellipsis comes on top.
        if (begins_character(text[i]) && characters++ == most) return std::string(text.substr(0, i)) + "…";
    }
    return std::string(text);
}

std::string brief(const Json& value) { return clipped(value.write(), 1000); }

}  // namespace torvex
