// Which of the symbols that a strategy meets it trades.
#pragma once

#include <optional>
#include <unordered_set>
#include <vector>

#include "snapshot/series.h"

namespace torvex {

class Universe {
public:
    static Universe floating() { return {}; }  // whatever comes
    static Universe any_of(std::vector<Symbol> symbols);
    // All of these, and each of them on every bar.
    static Universe all_of(std::vector<Symbol> symbols);

    bool admits(const Symbol& symbol) const { return !listed_ || listed_->contains(symbol); }
    const std::vector<Symbol>& required() const { return required_; }
    SeriesSet series() const;

    // Stops the run on a bar that lacks a required symbol; `strategy` is named in the message.
    void check(const Snapshot& bar, std::string_view strategy) const;

private:
    std::optional<std::unordered_set<Symbol>> listed_;
    std::vector<Symbol> required_;
};

}  // namespace torvex
