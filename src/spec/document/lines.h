// Where in a text an author wrote something, for messages. The text is read anew: nothing but a fault asks for it.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace torvex {

// As far as a path of keys, tags and "[2]" leads: the line, how many steps of the path that took, and the file that
// an `!import` names there.
struct WrittenAt {
    std::size_t line = 0, steps = 0;
    std::string imported = {};
};
WrittenAt find_written(std::string_view text, std::span<const std::string> path);

}  // namespace torvex
