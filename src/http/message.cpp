#include "http/message.h"

#include <algorithm>

#include "base/text.h"
#include "base/unicode.h"

namespace torvex::http {
namespace {

bool is_letter_or_digit(char character) {
    return (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
           (character >= 'a' && character <= 'z');
}

std::string escaped(std::string_view text, std::string_view also_plain) {
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string result;
    for (const char character : text) {
        if (is_letter_or_digit(character) || also_plain.contains(character)) {
            result += character;
        } else {
            const auto byte = static_cast<unsigned char>(character);
            result += {'%', digits[byte >> 4], digits[byte & 15]};
        }
    }
    return result;
}

// As browsers send forms.
std::string form_value(std::string_view text) {
    std::string result = escaped(text, "*-._ ");
    std::ranges::replace(result, ' ', '+');
    return result;
}

}  // namespace

std::string Request::url() const {
    std::string url = address;
    char before = '?';
    for (const auto& [key, value] : query) {
        url += before + form_value(key) + '=' + form_value(value);
        before = '&';
    }
    return url;
}

std::optional<std::string_view> Response::header(std::string_view name) const {
    const std::string wanted = lower_case(name);
    const auto found =
        std::ranges::find_if(headers, [&](const Header& header) { return lower_case(header.name) == wanted; });
    return found == headers.end() ? std::nullopt : std::optional<std::string_view>(found->value);
}

std::string beginning_of(std::string_view page) {
    constexpr std::size_t most = 500;
    if (page.size() <= most) return std::string(page);
    std::size_t end = most;
    while (end > 0 && !begins_character(page[end])) --end;  // not within a letter
    return fill("{}…", page.substr(0, end));
}

std::unexpected<Refusal> network_error(std::string_view reason) {
    return refuse(fill("network error: {}", reason));
}

std::string path_segment(std::string_view text) { return escaped(text, "-._~"); }

}  // namespace torvex::http
