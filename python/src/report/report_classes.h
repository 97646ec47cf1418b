// The Python classes of what a run leaves behind: plain values, each read gives new objects.
#pragma once

#include "backtest/run_report.h"
#include "evaluation/run_state.h"
#include "python/src/toolkit/classes.h"

namespace torvex::python {

template <>
const ClassRow& class_row<BarFill>();
template <>
const ClassRow& class_row<ChildFill>();
template <>
const ClassRow& class_row<Attribution>();
template <>
const ClassRow& class_row<Rejected>();
template <>
const ClassRow& class_row<RunReport>();
template <>
const ClassRow& class_row<RunState>();

Ref rebuild_run_report(Arguments& arguments);

}  // namespace torvex::python
