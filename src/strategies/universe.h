// Which of the symbols that a strategy meets it trades.
#pragma once

#include <optional>
#include <vector>

#include "snapshot/snapshot.h"

namespace torvex {

class Universe {
public:
    static Universe floating() { return Universe({}, false); }  // whatever comes
    static Universe any_of(std::vector<Symbol> symbols) { return Universe(std::move(symbols), false); }
    // All of these, and each of them on every bar.
    static Universe all_of(std::vector<Symbol> symbols) { return Universe(std::move(symbols), true); }

    bool admits(const Symbol& symbol) const;
    std::span<const Symbol> required() const;

    // Stops the run on a bar that lacks a required symbol; `strategy` is named in the message.
    void check(const Snapshot& bar, std::string_view strategy) const;

private:
    Universe(std::optional<std::vector<Symbol>> listed, bool is_strict)
        : listed_(std::move(listed)), is_strict_(is_strict) {}

    std::optional<std::vector<Symbol>> listed_;
    bool is_strict_;
};

}  // namespace torvex
