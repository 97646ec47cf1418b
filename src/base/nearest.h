// What somebody may have meant by a name that is unknown.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace torvex {

// "the nearest names: `sma`, `ema`", or nothing where none is near. `written` is what stands there for each.
std::string nearest_names(std::string_view unknown, std::span<const std::string_view> known,
                          std::span<const std::string_view> written);
inline std::string nearest_names(std::string_view unknown, std::span<const std::string_view> known) {
    return nearest_names(unknown, known, known);
}

}  // namespace torvex
