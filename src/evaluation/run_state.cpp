#include "evaluation/run_state.h"

namespace torvex {

std::string RunState::write() const {
    std::string text;
    each_saved(*this, [&](const char* name, const Json& saved) {
        text += fill("{}\"{}\":{}", text.empty() ? "{" : ",", name, saved.write());
    });
    return text + "}";
}

Result<RunState> RunState::read(std::string_view text) {
    const Result<Json> json = parse_json(text);
    if (!json) return std::unexpected(json.error());
    RunState state;
    Status status = load(*json, state);
    if (status && state.format_version > std::numeric_limits<std::uint32_t>::max()) {
        status = refuse(invalid_value(state.format_version, "u32"));
    }
    if (!status) return std::unexpected(std::move(status.error()));
    return state;
}

}  // namespace torvex
