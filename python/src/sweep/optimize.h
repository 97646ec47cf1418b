// optimize(): a document is tried with many values.
#pragma once

#include "python/src/toolkit/classes.h"
#include "sweep/folds.h"
#include "sweep/trials.h"

namespace torvex::python {

Functions optimize_functions();

// The streams of bars that a search runs over. They are lent to its markets, and have to outlive them.
struct Streams {
    std::vector<std::vector<Snapshot>> bars;
    std::vector<std::string> names;  // of a panel's members
    std::vector<Json> keys;

    std::vector<PanelMember> members() const;
};

// A dict from names to streams, or any iterable of streams.
Streams read_panel(PyObject* panel);

// (in sample, out of sample) or (in sample, out of sample, embargo); nothing for None.
std::optional<FoldSizes> read_fold_sizes(PyObject* walkforward);

// A list of dicts, each of which replaces values that all of them have in common.
Grid read_grid(PyObject* grid, const Params& common);

}  // namespace torvex::python
