// Strategy documents against the YAML library alone, which reads their text without making anything of it.
#include <yaml.h>

#include "ratio.h"
#include "spec/document/placeholders.h"
#include "spec/document/yaml.h"
#include "spec/language/reader.h"

namespace torvex::bench {
namespace {

// Fifty tags, as authors write them.
std::string document() {
    std::string text = "all:\n";
    for (int i = 0; i < 10; ++i) {
        text += "  - !crosses_above\n    lhs: !ema {period: " + std::to_string(10 + i) + ", source: !high }\n" +
                "    rhs: !sma { period: 50, source: !close }\n";
    }
    return text;
}

void parse(const std::string& text) {
    yaml_parser_t parser;
    yaml_parser_initialize(&parser);
    yaml_parser_set_input_string(&parser, reinterpret_cast<const yaml_char_t*>(text.data()), text.size());
    yaml_event_t event;
    for (bool is_end = false; !is_end;) {
        if (!yaml_parser_parse(&parser, &event)) std::abort();
        is_end = event.type == YAML_STREAM_END_EVENT;
        yaml_event_delete(&event);
    }
    yaml_parser_delete(&parser);
}

const Comparisons documents([] {
    constexpr int count = 1000;
    const std::string text = document();
    const auto repeat = [](auto work) {
        return [=] {
            for (int i = 0; i < count; ++i) work();
        };
    };
    compare("reading 50 tags, against parsing YAML", 3.0, count,
            repeat([&] { keep(Reader().expression(*parse_yaml(text, "bench"))); }),
            repeat([&] { parse(text); }));

    // As a sweep does, thousands of times.
    std::string open = text;
    const Json loaded = *parse_yaml(open.replace(open.find("50"), 2, "!param SLOW"), "bench");
    const Params params{{"SLOW", 60}};
    compare("giving them a parameter, against parsing YAML", 0.2, count,
            repeat([&] { keep(bind_params(loaded, params)); }), repeat([&] { parse(text); }));
});

}  // namespace
}  // namespace torvex::bench
