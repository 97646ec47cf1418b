#include "sources/csv.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {
namespace {

bool ends_record(char character) { return character == '\n' || character == '\r'; }

// Takes so many characters from the front of a text.
std::string_view take(std::string_view& text, std::size_t count) {
    const std::string_view taken = text.substr(0, count);
    text.remove_prefix(taken.size());
    return taken;
}

// Nearly every character comes after the comma, and is known by that alone.
bool ends_field(char character) { return character <= ',' && (character == ',' || ends_record(character)); }

std::string_view take_plain_field(std::string_view& text) {
    return take(text, std::ranges::find_if(text, ends_field) - text.begin());
}

// Two quotes within the field stand for one. What follows the closing quote belongs to the field as well.
std::string take_quoted_field(std::string_view& text) {
    std::string field;
    take(text, 1);
    for (;;) {
        field += take(text, std::min(text.find('"'), text.size()));
        take(text, 1);
        if (!text.starts_with('"')) break;
        field += take(text, 1);
    }
    return field.append(take_plain_field(text));
}

}  // namespace

Result<std::span<const std::string_view>> CsvReader::next() {
    fields_.clear();
    unquoted_.clear();
    while (!rest_.empty() && ends_record(rest_.front())) take(rest_, 1);  // blank lines as well
    if (rest_.empty()) return fields_;

    do {
        if (!fields_.empty()) take(rest_, 1);  // the comma
        const bool is_quoted = rest_.starts_with('"');
        fields_.push_back(is_quoted ? unquoted_.emplace_back(take_quoted_field(rest_))
                                    : take_plain_field(rest_));
    } while (rest_.starts_with(','));
    if (records_++ == 0) width_ = fields_.size();
    if (fields_.size() == width_) return fields_;
    return refuse(fill("record {} has {} fields, but the first has {}", records_, fields_.size(), width_));
}

}  // namespace torvex
