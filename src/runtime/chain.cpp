#include "runtime/chain.h"

#include "base/text.h"

namespace torvex {
namespace {

// Walking a chain recurses through every node; the deepest still fits the stack of a worker thread.
constexpr std::uint32_t kDeepest = 2000;

// A chain holds copies of its sources, so that `x = x * x` doubles it each time.
constexpr std::uint32_t kMostNodes = 1'000'000;

// Some levels hold the values of a whole slice on the stack, so deeper chains go by row.
constexpr std::uint32_t kDeepestInSlices = 64;

}  // namespace

Shape Shape::over(std::span<const Shape> sources) {
    Shape whole{.reads_input = false};
    for (const Shape& source : sources) {
        whole.depth = std::max(whole.depth, source.depth + 1);
        whole.nodes += source.nodes;
        whole.by_row |= source.by_row;
        whole.reads_input |= source.reads_input;
        whole.reads_more |= source.reads_more;
        whole.reads_volume |= source.reads_volume;
        whole.ignores_tiny |= source.ignores_tiny;
        whole.series |= source.series;
        whole.built_of = std::max(whole.built_of, source.built_of);
        whole.compares_in_vain |= source.compares_in_vain;
        if (source.in_percent) whole.in_percent = source.in_percent;
        whole.bars_per_year = std::max(whole.bars_per_year, source.bars_per_year);
    }
    if (whole.depth > kDeepest)
        throw Stopped(fill("an indicator chain can be at most {} nodes deep", kDeepest));
    if (whole.nodes > kMostNodes)
        throw Stopped(fill("an indicator chain can have at most {} nodes", kMostNodes));
    whole.by_row |= whole.depth > kDeepestInSlices;
    return whole;
}

Shape Shape::around(const Shape& inner) {
    Shape whole = over({inner});
    whole.lags = inner.lags;
    whole.range = inner.range;
    return whole;
}

}  // namespace torvex
