// What a caller may not have meant by a run, as its outcome shows. The report is plausible, and misleads.
#pragma once

#include <limits>
#include <set>

#include "backtest/run_report.h"
#include "evaluation/run_doubts.h"
#include "strategies/rule_facts.h"

namespace torvex {

// The closes that a run has met, and what else its bars tell.
struct Closes {
    double lowest = std::numeric_limits<double>::infinity(), highest = 0.0, last = 0.0;
    bool have_volume = false;
    std::size_t bars = 0;
    std::optional<double> bars_a_year{};  // by their times

    void take(double close) {
        if (close < lowest) lowest = close;
        if (close > highest) highest = close;
        if (!std::isnan(close)) last = close;
    }
};
// Some statistics take a variance near zero for none. Whether they did so on a good part of the bars.
inline bool sees_little(std::uint64_t taken_for_equal, std::size_t bars) { return 10 * taken_for_equal > bars; }
extern const char* const kTinyMoves;
extern const char* const kNoVolume;
Closes closes_of(std::span<const double> closes);
Closes closes_of(std::span<const Snapshot> bars);  // of all symbols

// A level of a pair that no bar changes. Ordinary orders close both legs where their spread has passed it.
struct SpreadLevel {
    Symbol left, right;
    RuleFacts::Use use;
    Side side;
    double value;
};

// What a child of a portfolio waits for, and all others with it.
struct Awaited {
    std::string child;
    Selector series;
    std::uint64_t bars;  // that it needs of it
};

// What was known of the rules when a run began.
struct KnownRules {
    Readiness readiness{};                              // of the slowest
    bool were_doubted = false, has_odd_levels = false;  // of which the caller was warned then
    bool read_volume = false, ignore_tiny = false;
    std::vector<SpreadLevel> of_spreads{};
    std::vector<Awaited> awaited{};
    // At the end: a size that goes by the strategy's own trades is 0, and what a basket asked for.
    std::set<Symbol> without_size{};
    double asked = 0.0;  // times what the account can carry
    struct Disputed {
        std::string symbol{};
        std::size_t exits = 0;  // while the entry held on
    } disputed{};               // most of all symbols
};
KnownRules known_rules(const BegunRun& run, const Doubts& told);
void take_end(const Strategy& strategy, KnownRules& known);

struct EndedRun {
    const RunReport& report;
    KnownRules rules;
    Closes closes;
    std::span<const Snapshot> bars;  // none where they were a frame's
    std::uint64_t taken_for_equal;   // in its statistics
};

Doubts doubts_about(const EndedRun& run);

}  // namespace torvex
