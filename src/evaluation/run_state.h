// All that a run needs to go on where it stopped, in another process if need be: the state of its strategy and of
// its paper account. What the document says and how the account is set up is not in it.
#pragma once

#include "base/records.h"

namespace torvex {

struct RunState {
    static constexpr std::uint64_t version = 2;

    std::uint64_t format_version = version;  // 32 bits
    std::string kind;                        // of the document
    std::optional<std::int64_t> last_bar{};  // when the last bar with a time was, in milliseconds since 1970
    std::uint64_t bars_seen = 0;             // by all parts of the run
    Json strategy{}, wallet{};               // null for an account that keeps its own state
    std::optional<Json> cadences{};          // of the symbols so far, where bars name theirs

    // Compact JSON text, with the fields in their order.
    std::string write() const;
    static Result<RunState> read(std::string_view text);

    bool operator==(const RunState&) const = default;

    static constexpr const char* name = "struct RunState";
    static constexpr auto fields() {
        return std::tuple{state("format_version", &RunState::format_version),
                          state("kind", &RunState::kind),
                          state("last_bar", &RunState::last_bar),
                          state("bars_seen", &RunState::bars_seen),
                          state("strategy", &RunState::strategy),
                          state("wallet", &RunState::wallet),
                          added("cadences", &RunState::cadences)};
    }
};

}  // namespace torvex
