#include "spec/document/yaml_events.h"

#include <algorithm>
#include <cstdio>

#include "base/numbers.h"
#include "base/unicode.h"
#include "spec/document/yaml.h"

namespace torvex {
namespace {

// JSON escapes a character beyond the first 65,536 in two halves, "\ud83d\ude00", and YAML in one piece.
std::string with_whole_escapes(std::string_view text) {
    std::string whole;
    std::size_t done = 0;
    for (std::size_t at = text.find('\\'); at < text.size(); at = text.find('\\', at + 2)) {
        const auto half = [&](std::size_t from) {
            return text.substr(from, 2) == "\\u" ? parse_digits(text.substr(from + 2, 4), 16).value_or(0) : 0;
        };
        const std::uint64_t high = half(at);
        if (high < 0xD800 || high >= 0xDC00) continue;
        const std::uint64_t low = half(at + 6);
        if (low < 0xDC00 || low >= 0xE000) continue;
        char escape[16];
        std::snprintf(escape, sizeof escape, "\\U%08x",
                      static_cast<unsigned>(0x10000 + ((high - 0xD800) << 10) + (low - 0xDC00)));
        whole.append(text.substr(done, at - done)) += escape;
        done = at + 12;
        at += 10;
    }
    return whole.append(text.substr(done));
}

// --- tags before brackets ---------------------------------------------------------------------------------
//
// Authors write {source: !close} all the time, and the library refuses a tag that meets a closing bracket.

struct ClosedTag {
    std::size_t begin, end;      // in the text, which may hold the same letters inside a scalar
    std::size_t end_characters;  // where it ends as the library counts
};
std::vector<ClosedTag> closed_tags(std::string_view text) {
    std::vector<ClosedTag> tags;
    std::size_t counted = 0, characters = 0;
    for (std::size_t at = text.find('!'); at < text.size(); at = text.find('!', at + 1)) {
        const bool begins_tag = at == 0 || std::string_view(" \t\r\n[{,:").contains(text[at - 1]);
        if (!begins_tag) continue;
        const std::size_t begin = at;
        at = text.find_first_of(" \t\r\n,[]{}", at);
        if (at == text.npos) break;
        if (text[at] != ']' && text[at] != '}') continue;
        characters += std::ranges::count_if(text.substr(counted, at - counted), begins_character);
        counted = at;
        tags.push_back({begin, at, characters});
    }
    return tags;
}

// The tags without those that are part of a text. With a letter in place of each "!" the library reads on, and
// what was a tag is a scalar by itself. Behind a fault it does not matter which are left.
std::vector<ClosedTag> without_texts(std::string_view text, const std::vector<ClosedTag>& tags) {
    std::string masked(text);
    for (const ClosedTag& tag : tags) masked[tag.begin] = 'x';
    std::vector<ClosedTag> kept;
    auto next = tags.begin();
    std::size_t depth = 0;
    for (YamlEvents events(masked); next != tags.end() && depth <= kDeepestDocument && events.next();) {
        const auto& [type, data, start, end] = events.current();
        if (type == YAML_STREAM_END_EVENT) return kept;
        depth += type == YAML_SEQUENCE_START_EVENT || type == YAML_MAPPING_START_EVENT;
        depth -= type == YAML_SEQUENCE_END_EVENT || type == YAML_MAPPING_END_EVENT;
        if (type != YAML_SCALAR_EVENT) continue;
        while (next != tags.end() && next->end_characters < end.index) ++next;
        if (next == tags.end() || next->end_characters > end.index) continue;
        if (data.scalar.length == next->end - next->begin) kept.push_back(*next);
        ++next;
    }
    kept.insert(kept.end(), next, tags.end());
    return kept;
}

}  // namespace

YamlText::YamlText(std::string_view written) {
    if (written.starts_with("\uFEFF")) written.remove_prefix(3);  // a byte order mark, which some editors write
    const std::string whole = with_whole_escapes(written);
    std::size_t done = 0;
    for (const ClosedTag& tag : without_texts(whole, closed_tags(whole))) {
        text.append(whole, done, tag.end - done) += ' ';
        blanks.push_back(tag.end_characters + blanks.size());
        done = tag.end;
    }
    text.append(whole, done);
}

}  // namespace torvex
