#include "market/frequency.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace torvex {
namespace {

struct UnitRow {
    char letter;
    std::uint64_t seconds;
};
constexpr UnitRow kUnits[] = {{'m', 60}, {'h', 3600}, {'d', 86400}, {'w', 604800}, {'M', 2592000}};

const UnitRow& row(Frequency::Unit unit) { return kUnits[static_cast<std::size_t>(unit)]; }

// Every character beyond ASCII counts as a letter, so that it is reported as part of the unit.
bool is_letter(char character) {
    const auto byte = static_cast<unsigned char>(character);
    return byte >= 0x80 || (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z');
}

std::unexpected<Refusal> refuse_token(std::string reason) {
    return std::unexpected(
        Refusal(std::move(reason))
            .noting("it is a number and a unit: \"1d\" for daily bars, \"1h\" for hourly ones"));
}

}  // namespace

Result<Frequency> Frequency::from_str(std::string_view text) {
    const std::string_view token = trimmed(text);
    const auto letter = std::ranges::find_if(token, is_letter);
    if (letter == token.end()) return refuse_token(fill("`{}`: expected `N<unit>` (unit m/h/d/w/M)", token));

    const std::string_view digits(token.begin(), letter), unit(letter, token.end());
    const auto count = parse_integer<std::uint32_t>(digits);
    if (!count) return refuse_token(fill("`{}`: `{}` is not a positive integer multiplier", token, digits));
    if (*count == 0) return refuse_token(fill("`{}`: multiplier must be > 0", token));

    const auto known = std::ranges::find(kUnits, unit[0], &UnitRow::letter);
    if (unit.size() != 1 || known == std::end(kUnits)) {
        return refuse_token(fill("`{}`: unknown unit `{}`, expected one of m/h/d/w/M", token, unit));
    }
    return Frequency{static_cast<Unit>(known - kUnits), *count};
}

std::string Frequency::as_token() const { return std::to_string(count) + row(unit).letter; }

std::uint64_t Frequency::seconds() const { return count * row(unit).seconds; }

std::strong_ordering Frequency::operator<=>(const Frequency& other) const {
    const auto by_duration = seconds() <=> other.seconds();
    return by_duration != 0 ? by_duration : unit <=> other.unit;
}

}  // namespace torvex
