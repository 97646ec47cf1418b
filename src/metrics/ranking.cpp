#include "metrics/ranking.h"

namespace torvex {

MaybeReal ranking_value(RunFacts& run, Metric metric) {
    if (run.slice().ruin_bar) return {};
    const MaybeReal value = metric.row().value(run);
    return value ? if_finite(*value) : value;
}

}  // namespace torvex
