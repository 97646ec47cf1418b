// The Python classes of score tables, and of what is read out of them.
#pragma once

#include "python/src/toolkit/classes.h"
#include "sweep/scores.h"

namespace torvex::python {

template <>
const ClassRow& class_row<ScoreTable>();
template <>
const ClassRow& class_row<Decomposition>();
template <>
const ClassRow& class_row<PanelShrinkage>();
template <>
const ClassRow& class_row<PanelBreadth>();
template <>
const ClassRow& class_row<DemeanedScore>();

}  // namespace torvex::python
