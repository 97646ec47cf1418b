#include "runtime/chain.h"

#include "base/text.h"

namespace torvex {
namespace {

// Walking a chain recurses through every node; the deepest still fits the stack of a worker thread.
constexpr std::uint32_t kDeepest = 2000;

// Some levels hold the values of a whole slice on the stack, so deeper chains go by row.
constexpr std::uint32_t kDeepestInSlices = 64;

}  // namespace

Shape Shape::over(std::initializer_list<Shape> sources) {
    Shape whole;
    for (const Shape& source : sources) {
        whole.depth = std::max(whole.depth, source.depth + 1);
        whole.by_row |= source.by_row;
    }
    if (whole.depth > kDeepest)
        throw Stopped(fill("an indicator chain can be at most {} nodes deep", kDeepest));
    whole.by_row |= whole.depth > kDeepestInSlices;
    return whole;
}

}  // namespace torvex
