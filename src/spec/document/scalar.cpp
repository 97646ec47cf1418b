/*
 * Turns a plain YAML scalar into null, a boolean, a number or a text. Exact spellings are tried
 * first, then numbers, and what matches nothing stays a text; only `.inf` and `.nan` in their YAML
 * spellings are refused.
 */
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "spec/document/yaml.h"

namespace torvex {
namespace {

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> spellings) {
    return std::ranges::find(spellings, text) != spellings.end();
}

std::optional<Json> number_in(std::string_view text) {
    if (text.starts_with("0x") || text.starts_with("0o")) {
        // `0x1F` gives 31 and `0o17` gives 15. Where the digits do not parse, the other readings
        // are tried.
        if (const auto number = parse_digits(text.substr(2), text[1] == 'x' ? 16 : 8)) return *number;
    }
    // Integers come before reals, because a double holds them all exactly only up to 2^53. The
    // signed try is there for negative ones.
    if (const auto number = parse_integer<std::uint64_t>(text)) return *number;
    if (const auto number = parse_integer<std::int64_t>(text)) return *number;
    if (const auto number = parse_real(text); number && std::isfinite(*number)) return *number;
    return {};
}

}  // namespace

Result<Json> plain_scalar(std::string_view text) {
    if (text.empty() || text == "~") return Json();
    if (!std::string_view("0123456789+-.nNtTfF").contains(text[0])) return Json(text);
    if (is_one_of(text, {"null", "Null", "NULL"})) return Json();
    if (is_one_of(text, {"true", "True", "TRUE"})) return Json(true);
    if (is_one_of(text, {"false", "False", "FALSE"})) return Json(false);
    if (auto number = number_in(text)) return std::move(*number);

    const bool is_signed = text[0] == '-' || text[0] == '+';
    // The sign is dropped for infinity only: `-.inf` is refused as `-inf`, but `-.nan` matches
    // nothing and stays a text.
    const bool is_infinite = is_one_of(text.substr(is_signed), {".inf", ".Inf", ".INF"});
    if (!is_infinite && !is_one_of(text, {".nan", ".NaN", ".NAN"})) return Json(text);
    return refuse(fill("non-finite number `{}` is not representable in JSON", !is_infinite     ? "NaN"
                                                                              : text[0] == '-' ? "-inf"
                                                                                               : "inf"));
}

}  // namespace torvex
