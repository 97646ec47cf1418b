#include "spec/document/yaml.h"

#include <algorithm>
#include <map>
#include <utility>
#include <yaml.h>

#include "base/numbers.h"
#include "base/text.h"
#include "base/unicode.h"

namespace torvex {
namespace {

// --- what the library does not take -------------------------------------------------------------------------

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

// The places of a text where a tag meets a closing bracket: {source: !close}. Authors write that all the time,
// and the library refuses it.
std::vector<std::size_t> closed_tags(std::string_view text) {
    std::vector<std::size_t> places;
    for (std::size_t at = text.find('!'); at < text.size(); at = text.find('!', at + 1)) {
        const bool begins_tag = at == 0 || std::string_view(" \t\r\n[{,:").contains(text[at - 1]);
        if (!begins_tag) continue;
        at = text.find_first_of(" \t\r\n,[]{}", at);
        if (at == text.npos) break;
        if (text[at] == ']' || text[at] == '}') places.push_back(at);
    }
    return places;
}

// The text with a blank at each of these places. Like the library's marks, the positions of the blanks count
// characters.
struct Spaced {
    Spaced(std::string_view original, const std::vector<std::size_t>& places) {
        std::size_t done = 0, characters = 0;
        for (const std::size_t place : places) {
            const std::string_view piece = original.substr(done, place - done);
            characters += std::ranges::count_if(piece, begins_character);
            blanks.push_back(characters++);
            text.append(piece) += ' ';
            done = place;
        }
        text.append(original.substr(done));
    }

    std::string text;
    std::vector<std::size_t> blanks;
};

// --- values -----------------------------------------------------------------------------------------------

class Events {
public:
    explicit Events(std::string_view text) {
        if (!yaml_parser_initialize(&parser_)) throw std::bad_alloc();
        yaml_parser_set_encoding(&parser_, YAML_UTF8_ENCODING);
        yaml_parser_set_input_string(&parser_, reinterpret_cast<const yaml_char_t*>(text.data()), text.size());
    }
    Events(const Events&) = delete;
    ~Events() {
        yaml_event_delete(&event_);
        yaml_parser_delete(&parser_);
    }

    // Goes on to the next event; false where the text is no YAML.
    bool next() {
        yaml_event_delete(&event_);
        return yaml_parser_parse(&parser_, &event_);
    }
    const yaml_event_t& current() const { return event_; }
    const yaml_parser_t& parser() const { return parser_; }

private:
    yaml_parser_t parser_;
    yaml_event_t event_{};
};

const char* text_of(const yaml_char_t* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

constexpr std::string_view kTypeTags = "tag:yaml.org,2002:";  // YAML's own, such as !!str

// Puts values together while the events come. Every value is at a depth: the whole at 0.
class Composer {
public:
    Composer(const Spaced& spaced, std::string_view label)
        : events_(spaced.text), blanks_(spaced.blanks), label_(label), is_misplaced_(blanks_.size()) {}

    Result<Json> document() {
        if (!events_.next() || !events_.next()) return fail();
        if (type() == YAML_STREAM_END_EVENT) return Json();
        if (!events_.next()) return fail();
        Result<Json> whole = value(0);
        if (!whole) return whole;
        if (!events_.next() || !events_.next()) return fail();
        if (type() != YAML_STREAM_END_EVENT) return fail("a second document begins here");
        return whole;
    }

    // Whether a blank stands inside a scalar, where it changes what the author wrote.
    const std::vector<bool>& misplaced() const { return is_misplaced_; }

private:
    struct Anchored {
        Json value;
        std::size_t size, height;
    };

    // The value that begins with the current event, up to its last one.
    Result<Json> value(std::size_t depth) {
        if (type() == YAML_ALIAS_EVENT) return repeated(depth);
        if (Status status = grow(1, depth); !status) return std::unexpected(status.error());
        const auto& [type, data, start, end] = current();
        switch (type) {
            case YAML_SEQUENCE_START_EVENT:
                return anchored(text_of(data.sequence_start.anchor), text_of(data.sequence_start.tag), depth);
            case YAML_MAPPING_START_EVENT:
                return anchored(text_of(data.mapping_start.anchor), text_of(data.mapping_start.tag), depth);
            default:
                return anchored(text_of(data.scalar.anchor), text_of(data.scalar.tag), depth);
        }
    }

    // By value, because the current event owns its texts.
    Result<Json> anchored(std::string anchor, std::string tag, std::size_t depth) {
        if (anchor.empty()) return tagged(tag, depth);
        const std::size_t size_before = size_, deepest_before = std::exchange(deepest_, depth);
        Result<Json> read = tagged(tag, depth);
        if (read) anchors_[anchor] = {*read, size_ - size_before + 1, deepest_ - depth};
        deepest_ = std::max(deepest_, deepest_before);
        return read;
    }
    Result<Json> repeated(std::size_t depth) {
        const std::string_view name = text_of(current().data.alias.anchor);
        const auto found = anchors_.find(name);
        if (found == anchors_.end()) return fail(fill("no complete value is anchored as `{}`", name));
        const auto& [value, size, height] = found->second;
        if (Status status = grow(size, depth + height); !status) return std::unexpected(status.error());
        return value;
    }

    Result<Json> tagged(std::string_view tag, std::size_t depth) {
        if (tag.empty() || tag.starts_with(kTypeTags)) return content(tag, depth);
        if (tag.starts_with('!') && tag.size() > 1) tag.remove_prefix(1);
        if (Status status = grow(1, depth + 1); !status) return std::unexpected(status.error());
        Result<Json> body = content({}, depth + 1);
        if (!body) return body;
        Json::Object object;
        object.emplace(tag, std::move(*body));
        return object;
    }
    Result<Json> content(std::string_view type_tag, std::size_t depth) {
        if (type() == YAML_SEQUENCE_START_EVENT) return list(depth + 1);
        if (type() == YAML_MAPPING_START_EVENT) return mapping(depth + 1);
        const bool is_text = type_tag.empty() ? is_quoted() : type_tag.ends_with(":str");
        return is_text ? Json(scalar()) : in_json(plain_scalar(scalar()));
    }

    Result<Json> list(std::size_t depth) {
        Json::List items;
        while (true) {
            if (!events_.next()) return fail();
            if (type() == YAML_SEQUENCE_END_EVENT) return items;
            Result<Json> item = value(depth);
            if (!item) return item;
            items.push_back(std::move(*item));
        }
    }
    Result<Json> mapping(std::size_t depth) {
        Json::Object members;
        while (true) {
            if (!events_.next()) return fail();
            if (type() == YAML_MAPPING_END_EVENT) return members;
            Result<std::string> name = key();
            if (!name) return std::unexpected(name.error());
            const auto [member, is_new] = members.try_emplace(std::move(*name));
            if (!is_new) return fail(fill("duplicate field `{}`", member->first));
            if (!events_.next()) return fail();
            Result<Json> read = value(depth);
            if (!read) return read;
            member->second = std::move(*read);
        }
    }

    // Keys are texts: numbers and booleans are written out.
    Result<std::string> key() {
        if (type() != YAML_SCALAR_EVENT) return unsupported_key("a list, a mapping or an alias");
        if (current().data.scalar.tag) return unsupported_key("a tagged value");
        const std::string text(scalar());
        if (is_quoted()) return text;
        const Result<Json> value = plain_scalar(text);
        if (!value || value->text()) return text;
        if (value->is_null()) return unsupported_key("null");
        return value->real() ? debug(*value->real()) : value->write();
    }
    std::unexpected<Refusal> unsupported_key(std::string_view kind) const {
        return std::unexpected(in_json(refuse(fill("unsupported non-scalar mapping key: {}", kind))).error());
    }
    // What YAML can write and a value cannot hold.
    Result<Json> in_json(Result<Json> value) const {
        if (value) return value;
        return within(fill("normalising YAML tags in {}: ", label_), std::move(value));
    }

    yaml_event_type_t type() const { return current().type; }
    const yaml_event_t& current() const { return events_.current(); }
    bool is_quoted() const { return current().data.scalar.style != YAML_PLAIN_SCALAR_STYLE; }
    std::string_view scalar() {
        const auto& [type, data, start, end] = current();
        for (auto blank = std::ranges::lower_bound(blanks_, start.index);
             blank != blanks_.end() && *blank < end.index; ++blank) {
            is_misplaced_[blank - blanks_.begin()] = true;
        }
        return {text_of(data.scalar.value), data.scalar.length};
    }

    // Makes room for further values, the deepest of them at a depth.
    Status grow(std::size_t values, std::size_t depth) {
        if (depth > kDeepestDocument) return fail(fill("a document nests at most {} levels", kDeepestDocument));
        if ((size_ += values) > kMostValues)
            return fail(fill("a document holds at most {} values", kMostValues));
        deepest_ = std::max(deepest_, depth);
        return {};
    }

    std::unexpected<Refusal> fail_at(const yaml_mark_t& mark, std::string_view message) const {
        const std::size_t line_start = mark.index - mark.column;
        const auto blanks_before = std::ranges::count_if(
            blanks_, [&](std::size_t blank) { return line_start <= blank && blank < mark.index; });
        return refuse(fill("{}:{}:{}: {}", label_, mark.line + 1, mark.column + 1 - blanks_before, message));
    }
    // The current event is at fault.
    std::unexpected<Refusal> fail(std::string_view message) const {
        return fail_at(current().start_mark, message);
    }
    // The library has refused the text.
    std::unexpected<Refusal> fail() const {
        const yaml_parser_t& parser = events_.parser();
        if (parser.error == YAML_MEMORY_ERROR) throw std::bad_alloc();
        if (parser.error == YAML_READER_ERROR) return refuse(fill("{}: {}", label_, parser.problem));
        return fail_at(parser.problem_mark,
                       parser.context ? fill("{} {}", parser.problem, parser.context) : parser.problem);
    }

    Events events_;
    const std::vector<std::size_t>& blanks_;
    std::string_view label_;
    std::size_t size_ = 0;
    std::map<std::string, Anchored, std::less<>> anchors_;
    std::size_t deepest_ = 0;  // of the values since the last anchor
    std::vector<bool> is_misplaced_;
};

}  // namespace

Result<Json> parse_yaml(std::string_view text, std::string_view label) {
    if (text.starts_with("\uFEFF")) text = text.substr(3);  // a byte order mark, which some editors write
    const std::string whole = with_whole_escapes(text);
    text = whole;
    std::vector<std::size_t> places = closed_tags(text);
    while (true) {
        const Spaced spaced(text, places);
        Composer composer(spaced, label);
        Result<Json> document = composer.document();
        std::vector<std::size_t> kept;
        for (std::size_t i = 0; i < places.size(); ++i) {
            if (!composer.misplaced()[i]) kept.push_back(places[i]);
        }
        if (kept.size() == places.size()) return document;
        places = std::move(kept);
    }
}

}  // namespace torvex
