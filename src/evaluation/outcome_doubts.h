// What a caller may not have meant by a run, as its outcome shows. The report is plausible, and misleads.
#pragma once

#include <limits>

#include "backtest/run_report.h"
#include "evaluation/run_doubts.h"

namespace torvex {

// The closes that a run has met, and whether its bars tell how much was traded.
struct Closes {
    double lowest = std::numeric_limits<double>::infinity(), highest = 0.0;
    bool have_volume = false;

    void take(double close) {
        if (close < lowest) lowest = close;
        if (close > highest) highest = close;
    }
    bool are_tiny() const { return 0.0 < highest && highest < 1e-4; }
};
extern const char* const kTinyPrices;  // what is wrong with them
extern const char* const kNoVolume;
Closes closes_of(std::span<const double> closes);
Closes closes_of(std::span<const Snapshot> bars);  // of all symbols

// What was known of the rules when a run began.
struct KnownRules {
    std::uint64_t patience = 0;   // the bars for which they wait
    bool has_odd_levels = false;  // of which the caller was warned then
    bool read_volume = false;
    bool guards_spread = false;  // by levels, which close both legs of a pair by ordinary orders
};
KnownRules known_rules(const BegunRun& run);

struct EndedRun {
    const RunReport& report;
    KnownRules rules;
    Closes closes;
    std::span<const Snapshot> bars;  // none where they were a frame's
};

Doubts doubts_about(const EndedRun& run);

}  // namespace torvex
