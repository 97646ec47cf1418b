// How a walk-forward cuts its bars: each fold chooses on the bars of one window and is judged on those that follow
// it.
#pragma once

#include <cstdint>
#include <vector>

#include "base/error.h"

namespace torvex {

// The bars from `start` on and before `end`.
struct BarRange {
    std::uint64_t start = 0, end = 0;

    std::uint64_t size() const { return end - start; }
    bool operator==(const BarRange&) const = default;
};

struct Fold {
    BarRange in_sample, out_of_sample;
    bool operator==(const Fold&) const = default;
};

struct FoldSizes {
    std::uint64_t in_sample, out_of_sample;
    std::uint64_t embargo = 0;  // bars between the two, which nobody trades
};

// Folds that move on by their second window, so that those lie one behind the other; the last one takes what is
// left. The first `skipped` bars belong to none.
Result<std::vector<Fold>> lay_out_folds(std::uint64_t bars, std::uint64_t skipped, const FoldSizes& sizes);

}  // namespace torvex
