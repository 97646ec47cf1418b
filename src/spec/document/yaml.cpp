/*
 * Parses a YAML text into a single Json value from the events of libyaml. Each reading function
 * starts on the first event of its part and, on success, leaves the last one current. The path
 * goes from value through anchored and tagged to content, which calls list or mapping, and these
 * call value again. A tag becomes an object with one key, the form that sole_member looks for, and
 * an alias gives the anchored value again. On the way grow keeps count of values, letters and
 * depth, and a refusal ends the whole parse.
 */
#include "spec/document/yaml.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/text.h"
#include "base/unicode.h"
#include "spec/document/yaml_events.h"

namespace torvex {
namespace {

constexpr std::string_view kTypeTags = "tag:yaml.org,2002:";  // YAML's own, such as !!str

// Puts values together while the events come. Every value is at a depth: the whole at 0.
class Composer {
public:
    // Keeps a reference to the blanks and views of the text and the label, so all of them must
    // outlive the Composer.
    Composer(const YamlText& text, std::string_view label)
        : text_(text.text), events_(text.text), blanks_(text.blanks), label_(label) {}

    Result<Json> document() {
        // Passes the start of the stream and then that of the document. An empty text has no
        // document: the stream ends at once and the value is null.
        if (!events_.next() || !events_.next()) return fail();
        if (type() == YAML_STREAM_END_EVENT) return Json();
        if (!events_.next()) return fail();
        Result<Json> whole = value(0);
        if (!whole) return whole;
        // Passes the end of the document. The event after it is either the end of the stream or
        // the start of another document.
        if (!events_.next() || !events_.next()) return fail();
        if (type() != YAML_STREAM_END_EVENT) return fail("a second document begins here");
        return whole;
    }

private:
    struct Size {
        std::size_t values = 0, letters = 0;
    };
    struct Anchored {
        Json value;
        Size size;
        std::size_t height;
    };

    // The value that begins with the current event, up to its last one.
    Result<Json> value(std::size_t depth) {
        if (type() == YAML_ALIAS_EVENT) return repeated(depth);
        // Taken before the value itself is counted, so that the size kept for an anchor includes
        // it.
        const Size before = size_;
        const auto& [type, data, start, end] = current();
        const std::size_t letters = type == YAML_SCALAR_EVENT ? data.scalar.length : 0;
        if (Status status = grow({1, letters}, depth); !status) return std::unexpected(status.error());
        switch (type) {
            case YAML_SEQUENCE_START_EVENT:
                return anchored(text_of(data.sequence_start.anchor), text_of(data.sequence_start.tag), depth,
                                before);
            case YAML_MAPPING_START_EVENT:
                return anchored(text_of(data.mapping_start.anchor), text_of(data.mapping_start.tag), depth,
                                before);
            default:
                return anchored(text_of(data.scalar.anchor), text_of(data.scalar.tag), depth, before);
        }
    }

    // By value, because the current event owns its texts.
    Result<Json> anchored(std::string anchor, std::string tag, std::size_t depth, const Size& before) {
        if (anchor.empty()) return tagged(tag, depth);
        // deepest_ starts anew at this depth, so that its distance from `depth` is afterwards the
        // height of this value alone. The older maximum is merged back below, since an outer
        // anchor may still be measuring.
        const std::size_t deepest_before = std::exchange(deepest_, depth);
        Result<Json> read = tagged(tag, depth);
        if (read) {
            const Size size{size_.values - before.values, size_.letters - before.letters};
            // Kept only once the value is complete, so an alias within its own anchor is refused
            // unless an earlier value had that name. A later anchor of the same name replaces the
            // earlier one.
            anchors_[anchor] = {*read, size, deepest_ - depth};
        }
        deepest_ = std::max(deepest_, deepest_before);
        return read;
    }
    Result<Json> repeated(std::size_t depth) {
        const std::string_view name = text_of(current().data.alias.anchor);
        const auto found = anchors_.find(name);
        if (found == anchors_.end()) return fail(fill("no complete value is anchored as `{}`", name));
        const auto& [value, size, height] = found->second;
        // An alias costs as much as its value written out. A list of nine scalars counts 10 values
        // and a list of nine aliases to it counts 91, so repeats of repeats run into the limit.
        // The height places the deepest part: at depth 5, a value of height 1 reaches 6.
        if (Status status = grow(size, depth + height); !status) return std::unexpected(status.error());
        return value;
    }

    Result<Json> tagged(std::string_view tag, std::size_t depth) {
        if (tag.empty() || tag.starts_with(kTypeTags)) return content(tag, depth);
        if (tag.starts_with('!') && tag.size() > 1) tag.remove_prefix(1);
        // The object that the tag makes is already counted by value, so this counts its body:
        // `!ema 5` is two values, `{ema: 5}`, with the 5 one level deeper.
        if (Status status = grow({1, tag.size()}, depth + 1); !status) return std::unexpected(status.error());
        Result<Json> body = content({}, depth + 1);
        if (!body) return body;
        Json::Object object;
        object.emplace(tag, std::move(*body));
        return object;
    }
    Result<Json> content(std::string_view type_tag, std::size_t depth) {
        if (type() == YAML_SEQUENCE_START_EVENT) return list(depth + 1);
        if (type() == YAML_MAPPING_START_EVENT) return mapping(depth + 1);
        // An explicit type outweighs the quotes: `!!str 5` is a text, while `!!int "5"` goes to
        // plain_scalar and gives the number 5.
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
            // A key adds its letters but does not count as a value.
            if (Status status = grow({0, name->size()}, depth); !status) return std::unexpected(status.error());
            // Entered before its value is read, so that a duplicate is reported at the key, which
            // is still the current event. Keys are compared as written out, so `True` and `"true"`
            // are the same field.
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
        // A key such as `.inf`, which plain_scalar refuses as a value, stays the text that was
        // written.
        if (!value || value->text()) return text;
        // An empty plain key reads as null too and is refused here.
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
    std::string_view scalar() const {
        const auto& text = current().data.scalar;
        return {text_of(text.value), text.length};
    }

    // Makes room for further values, the deepest of them at a depth.
    Status grow(const Size& added, std::size_t depth) {
        if (depth > kDeepestDocument) return fail(fill("a document nests at most {} levels", kDeepestDocument));
        // Reaching a limit exactly is allowed. A refused amount stays added, which does no harm
        // because the parse ends there.
        if ((size_.values += added.values) > kMostValues)
            return fail(fill("a document holds at most {} values", kMostValues));
        if ((size_.letters += added.letters) > kMostLetters)
            return fail(fill("a document holds at most {} letters", kMostLetters));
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
    // What may help where the library gives up, if anything comes to mind.
    std::string advice(const yaml_mark_t& mark) const {
        std::size_t characters = 0;
        // The mark counts characters and the text is indexed by bytes, so only a byte that begins
        // a character moves the count. For a mark past the end the search gives the size, where
        // substr is still valid and empty.
        const auto is_there = [&](char byte) { return begins_character(byte) && characters++ == mark.index; };
        const std::size_t at = std::ranges::find_if(text_, is_there) - text_.begin();
        if (text_.substr(at).starts_with('!'))
            return "a value has one tag, and a tag within it is a key: `!not {gt: …}` for `!not !gt …`";
        if (text_.substr(at).starts_with('\t')) return "lines are indented by spaces: no tab may stand there";

        // On the first line rfind gives npos, and adding one wraps it to 0.
        const std::size_t line = text_.rfind('\n', at) + 1;
        const std::string_view read = text_.substr(line, at + 1 - line),
                               tagged = read.substr(0, read.rfind('{'));
        // In `long: ema {period: 5}` the library stops at the colon after `period`. What stands
        // before the last `{` is `long: ema`, and its last word gives the advice `!ema {…}`.
        const std::string_view before = trimmed(tagged), word = before.substr(before.find_last_of(" ,[{:") + 1);
        const bool is_name = word.find_first_not_of("abcdefghijklmnopqrstuvwxyz_0123456789") == word.npos;
        // Equal sizes mean that no `{` was found, because substr then took all of `read`. After
        // `root: {` the word is empty, and nothing is advised.
        if (tagged.size() == read.size() || word.empty() || !is_name) return "";
        return fill("a tag begins with `!`: `!{} {…}`", word);
    }
    // The library has refused the text.
    std::unexpected<Refusal> fail() const {
        const yaml_parser_t& parser = events_.parser();
        if (parser.error == YAML_MEMORY_ERROR) throw std::bad_alloc();
        // The library sets no mark for a reader error, so the message has the label but no line or
        // column.
        if (parser.error == YAML_READER_ERROR) return refuse(fill("{}: {}", label_, parser.problem));
        std::unexpected<Refusal> failed =
            fail_at(parser.problem_mark,
                    parser.context ? fill("{} {}", parser.problem, parser.context) : parser.problem);
        std::string advised = advice(parser.problem_mark);
        if (advised.empty()) return failed;
        return std::unexpected(std::move(failed.error()).noting(std::move(advised)));
    }

    std::string_view text_;
    YamlEvents events_;
    const std::vector<std::size_t>& blanks_;
    std::string_view label_;
    Size size_;
    std::map<std::string, Anchored, std::less<>> anchors_;
    std::size_t deepest_ = 0;  // of the values since the last anchor
};

}  // namespace

Result<Json> parse_yaml(std::string_view text, std::string_view label) {
    // Tested before anything is built from the text. The limit is applied again in grow, because
    // aliases can bring in more letters than were written.
    if (text.size() > kMostLetters)
        return refuse(fill("{}: a document holds at most {} letters", label, kMostLetters));
    const YamlText readable(text);
    return Composer(readable, label).document();
}

}  // namespace torvex
