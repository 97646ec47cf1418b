// The characters of UTF-8 texts.
#pragma once

#include <optional>
#include <string_view>

namespace torvex {

struct Character {
    char32_t code;
    std::size_t bytes;  // that it takes in the text
};

// The character that a text begins with; nothing where it is empty or goes on with no UTF-8.
std::optional<Character> first_character(std::string_view text);

bool is_utf8(std::string_view text);

// Whether a byte is the first of its character.
constexpr bool begins_character(char byte) { return (byte & 0xC0) != 0x80; }

// Whether a reader sees the character as one of its own: combining marks, controls, private ones and all white
// space but the plain space are none.
bool is_visible(char32_t code);

}  // namespace torvex
