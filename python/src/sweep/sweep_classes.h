// The Python classes of a sweep.
#pragma once

#include "python/src/toolkit/classes.h"
#include "sweep/sweep.h"

namespace torvex::python {

// What the rows of a sweep have in common. It is little: a row that somebody keeps keeps no other.
struct RowHeads {
    explicit RowHeads(const Sweep& sweep);

    std::vector<std::string> names;  // of what differs between the points
    std::vector<Metric> columns, window_columns;
    std::vector<Ref> keys;             // of the columns, which every row has again in its dicts
    std::vector<std::string> members;  // of a panel
};

struct SweepRow {
    std::shared_ptr<const RowHeads> heads;
    GridPoint point;
    Judgement judgement;
    SmoothedKey smoothed;
    std::optional<DemeanedScore> demeaned;
};

struct SweepResult {
    explicit SweepResult(Sweep found);

    Sweep sweep;  // without what its rows took
    std::shared_ptr<const RowHeads> heads;
    std::vector<Ref> rows;
};

template <>
const ClassRow& class_row<SweepRow>();
template <>
const ClassRow& class_row<SweepResult>();

}  // namespace torvex::python
