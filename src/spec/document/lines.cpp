/*
 * Finds the line of a text to which a path of keys, tags and list positions leads, by walking the
 * YAML events once from the front. result moves to the first value, follow descends into the part
 * that the path names, and skip passes over the others. They share the current event and the count
 * of steps taken. A path that breaks off still gives the last place reached.
 */
#include "spec/document/lines.h"

#include "base/text.h"
#include "spec/document/yaml_events.h"

namespace torvex {
namespace {

class Search {
public:
    Search(const YamlText& text, std::span<const std::string> path) : events_(text.text), path_(path) {}

    WrittenAt result() {
        // Passes the starts of the stream and of the document. An empty text has no document, and
        // the line stays 0.
        const bool has_value = events_.next() && events_.next() && type() == YAML_DOCUMENT_START_EVENT;
        if (has_value && events_.next()) follow(line());
        return found_;
    }

private:
    // Goes on from the value that begins with the current event. One that is empty, or begins with its first member, is
    // told by its key: the event may be on the next line.
    void follow(std::size_t key_line) {
        const bool is_written = !tag().empty() || (type() == YAML_SCALAR_EVENT && !scalar().empty());
        found_.line = is_written ? line() : key_line;
        if (is_next(tag())) ++found_.steps;
        const bool is_import = tag() == "import";
        if (is_import && type() == YAML_SCALAR_EVENT) found_.imported = scalar();
        if (type() == YAML_SEQUENCE_START_EVENT) {
            for (std::size_t i = 0; events_.next() && type() != YAML_SEQUENCE_END_EVENT; ++i) {
                if (is_next(fill("[{}]", i))) return take_step(line());
                skip();
            }
        }
        if (type() != YAML_MAPPING_START_EVENT) return;
        while (events_.next() && type() == YAML_SCALAR_EVENT) {
            const std::string key = scalar();
            const std::size_t key_line = line();
            if (!events_.next()) return;
            if (is_import && key == "path" && type() == YAML_SCALAR_EVENT) found_.imported = scalar();
            // The rest of the path belongs to the imported file, so the keys of an import are
            // searched only for `path`.
            if (!is_import && is_next(key)) return take_step(key_line);
            skip();
        }
    }
    void take_step(std::size_t key_line) {
        ++found_.steps;
        follow(key_line);
    }
    void skip() {
        std::size_t open = 0;
        do {
            // Begins on a value's first event and ends on its last: `[1, [2]]` takes open through
            // 1, 1, 2, 2, 1, 0, and a scalar ends at once.
            open += type() == YAML_SEQUENCE_START_EVENT || type() == YAML_MAPPING_START_EVENT;
            open -= type() == YAML_SEQUENCE_END_EVENT || type() == YAML_MAPPING_END_EVENT;
        } while (open > 0 && events_.next());
    }

    bool is_next(std::string_view step) const {
        return found_.steps < path_.size() && path_[found_.steps] == step;
    }
    yaml_event_type_t type() const { return events_.current().type; }
    // libyaml counts lines from 0.
    std::size_t line() const { return events_.current().start_mark.line + 1; }
    std::string scalar() const {
        const auto& text = events_.current().data.scalar;
        return {text_of(text.value), text.length};
    }
    std::string tag() const {
        // The event's data is a union, so the tag is read only from the member that the type
        // selects.
        const auto& data = events_.current().data;
        const std::string_view tag = text_of(type() == YAML_SCALAR_EVENT           ? data.scalar.tag
                                             : type() == YAML_SEQUENCE_START_EVENT ? data.sequence_start.tag
                                             : type() == YAML_MAPPING_START_EVENT  ? data.mapping_start.tag
                                                                                   : nullptr);
        return std::string(tag.substr(tag.starts_with('!')));
    }

    YamlEvents events_;
    std::span<const std::string> path_;
    WrittenAt found_;
};

}  // namespace

WrittenAt find_written(std::string_view text, std::span<const std::string> path) {
    const YamlText readable(text);
    return Search(readable, path).result();
}

}  // namespace torvex
