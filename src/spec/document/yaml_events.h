// The events of a YAML text, as the library tells them, for a text that it may not take as authors write it.
#pragma once

#include <new>
#include <string>
#include <string_view>
#include <vector>
#include <yaml.h>

namespace torvex {

// A text as the library takes it: with a blank between a tag and a closing bracket, {source: !close }, and with
// characters escaped in one piece. Like the library's marks, the positions of the blanks count characters.
struct YamlText {
    explicit YamlText(std::string_view written);

    std::string text;
    std::vector<std::size_t> blanks;
};

class YamlEvents {
public:
    explicit YamlEvents(std::string_view text) {
        if (!yaml_parser_initialize(&parser_)) throw std::bad_alloc();
        yaml_parser_set_encoding(&parser_, YAML_UTF8_ENCODING);
        yaml_parser_set_input_string(&parser_, reinterpret_cast<const yaml_char_t*>(text.data()), text.size());
    }
    YamlEvents(const YamlEvents&) = delete;
    ~YamlEvents() {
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

inline const char* text_of(const yaml_char_t* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

}  // namespace torvex
