// The Python classes of a sweep.
#pragma once

#include "python/src/toolkit/classes.h"
#include "sweep/sweep.h"

namespace torvex::python {

// One point of a grid, in a sweep that lives as long as any of its rows.
struct SweepRow {
    std::shared_ptr<const Sweep> sweep;
    std::size_t point;
};

struct SweepResult {
    explicit SweepResult(Sweep result);

    std::shared_ptr<const Sweep> sweep;
    std::vector<Ref> rows;
};

template <>
const ClassRow& class_row<SweepRow>();
template <>
const ClassRow& class_row<SweepResult>();

}  // namespace torvex::python
