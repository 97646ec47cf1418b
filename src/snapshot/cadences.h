// By which of its bars a symbol is traded, where it has some of several cadences. In one row the shortest count. In a row of
// its own a longer one mostly comes too late: it opened before the shorter ones, which have told the same already. Then it has
// no price but for who picks its series.
#pragma once

#include <map>
#include <unordered_map>

#include "base/json.h"
#include "snapshot/bars_ahead.h"

namespace torvex {

class Cadences {
public:
    // Gives the next bars of a run as they are traded on, until the next call.
    BarsAhead look_at(const BarsAhead& bars);

    // Whether a symbol has longer bars than those in a row that somebody reads.
    bool has_longer(const Symbol& symbol, const Snapshot& bar, const SeriesSet& read) const;

    void clear() { *this = {}; }
    Json save() const;
    Status load(const Json& saved);

private:
    struct OfSymbol {
        // For each cadence whether shorter bars have come since its last one, and so have told what its next will.
        std::map<Frequency, bool> are_told{};
        std::optional<StreamId> only{};  // where it is one, as mostly
        std::uint64_t row = 0;           // that was looked at

        bool take(const Snapshot& bar, const Symbol& symbol);
    };

    std::vector<Symbol> late_in(const Snapshot& bar);
    void note(const StreamId& stream);

    std::unordered_map<Symbol, OfSymbol, SymbolPlace> known_;
    std::uint64_t row_ = 0;
    std::optional<StreamId> any_;      // that has come
    bool has_others_ = false;          // beside that one
    std::span<const Snapshot> ahead_;  // of the last call
    Snapshot traded_;
};

}  // namespace torvex
