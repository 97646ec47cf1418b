/*
 * Reads the type that a placeholder declares and brings a value into that type or refuses it.
 * parse_declaration finds the type by name, and coerced hands the value to the conversion for it.
 * Refusals begin with a verb, such as `is declared`, so that the caller can put a subject in
 * front.
 */
#include "spec/document/param_type.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "base/numbers.h"
#include "base/text.h"
#include "market/frequency.h"
#include "spec/document/brief.h"

namespace torvex {
namespace {

// In the order of ParamType: type_name reads by position, and parse_declaration makes the position
// a type.
constexpr std::array<std::string_view, 6> kNames{"bool", "integer", "numeric", "string", "symbol", "frequency"};

constexpr std::string_view kOffered = "`string`, `numeric`, `bool`, `integer`, `symbol`, `frequency`";

// A value as these messages show it.
std::string shown_value(const Json& value) {
    return value.text() ? in_quotes(clipped(*value.text(), 40)) : clipped(value.write(), 44);
}

std::unexpected<Refusal> no_fit(std::string_view type, const Json& value, std::string_view why) {
    return refuse(fill("is declared `{}`, but {} is not {}", type, shown_value(value), why));
}

std::optional<std::int64_t> whole_number(double value) {
    constexpr double beyond = 0x1p63;  // the largest whole number itself is no double
    // NaN fails the second test, as it equals nothing, and infinity the first. 3.5 fails too,
    // being cut to 3.
    if (std::fabs(value) > beyond || value != std::trunc(value)) return {};
    // Casting 2^63 would be undefined, so it becomes the largest whole number, one less. -2^63
    // fits and is cast.
    return value == beyond ? std::numeric_limits<std::int64_t>::max() : static_cast<std::int64_t>(value);
}

std::optional<std::int64_t> whole_number(std::string_view text) {
    // Goes first because a double cannot hold every whole number: 9007199254740993 would come out
    // as 9007199254740992.
    if (const auto whole = parse_integer<std::int64_t>(text)) return *whole;
    const auto real = parse_real(text);
    return real ? whole_number(*real) : std::nullopt;
}

Result<Json> as_bool(const Json& value) {
    if (value.boolean()) return value;
    if (value.text() && *value.text() == "true") return Json(true);
    if (value.text() && *value.text() == "false") return Json(false);
    return no_fit("bool", value, "one (write `true` or `false`)");
}

Result<Json> as_integer(const Json& value) {
    if (value.unsigned_integer() || value.negative_integer()) return value;
    // A boolean or null leaves this empty and is refused; 10.0 and the text ` 10 ` both give 10.
    std::optional<std::int64_t> whole;
    if (value.real()) whole = whole_number(*value.real());
    if (value.text()) whole = whole_number(trimmed(*value.text()));
    return whole ? Result<Json>(*whole) : no_fit("integer", value, "a whole number");
}

Result<Json> as_number(const Json& value) {
    if (value.unsigned_integer() || value.negative_integer() || value.real()) return value;
    if (value.text()) {
        const auto real = parse_real(trimmed(*value.text()));
        // A text that reads as infinity or NaN is no number here.
        if (real && std::isfinite(*real)) return Json(*real);
    }
    return no_fit("numeric", value, "a number");
}

Result<Json> as_text(const Json& value) {
    if (value.text()) return value;
    if (value.is_null() || value.list() || value.object()) return no_fit("string", value, "one");
    // Numbers and booleans become the text that they are written as: 5 gives `5`.
    return Json(value.write());
}

Result<Json> as_frequency(const Json& value) {
    Result<Json> text = as_text(value);
    if (!text) return text;
    const auto frequency = Frequency::from_str(*text->text());
    // The author's text is kept; the parsed frequency only serves as the test.
    if (frequency) return text;
    return no_fit("frequency", *text, fill("a bar cadence ({})", frequency.error().text()));
}

}  // namespace

std::string_view type_name(ParamType type) { return kNames[static_cast<std::size_t>(type)]; }

Result<std::optional<ParamType>> parse_declaration(const Json& declared) {
    // Success without a type, unlike the refusals below.
    if (declared.is_null()) return std::nullopt;
    if (!declared.text()) {
        return refuse(
            fill("declares `type: {}`, which has to be a name ({})", shown_value(declared), kOffered));
    }
    const auto name = std::ranges::find(kNames, *declared.text());
    if (name != kNames.end()) return static_cast<ParamType>(name - kNames.begin());
    return refuse(fill("has an unknown `type: {}` — expected one of {}, or null for the default heuristics",
                       *declared.text(), kOffered));
}

Result<Json> coerced(ParamType type, const Json& value) {
    switch (type) {
        case ParamType::boolean:
            return as_bool(value);
        case ParamType::integer:
            return as_integer(value);
        case ParamType::numeric:
            return as_number(value);
        case ParamType::frequency:
            return as_frequency(value);
        // String and symbol share this, and a symbol's spelling is not checked here.
        default:
            return as_text(value);
    }
}

}  // namespace torvex
