// The methods run_resumable and warm_up, which everything has that describes a strategy.
#pragma once

#include "evaluation/resumable_run.h"
#include "python/src/report/report_classes.h"
#include "python/src/toolkit/spec_error.h"

namespace torvex::python {

// What they are called on.
struct Resumable {
    Blueprint blueprint;
    WrittenText written = WrittenText("");  // for the notes of faults
};

using ReportAndState = RefTo<"tuple[RunReport, RunState]">;
using State = RefTo<"RunState">;
ReportAndState run_resumable(const Resumable& strategy, Arguments& arguments);
State warm_up(const Resumable& strategy, Arguments& arguments);
extern const std::string run_resumable_prose, warm_up_prose;

// They are the same for every class. `resumable` makes a Resumable of its values.
template <auto resumable>
struct ResumableRuns {
    using Value = MethodOf<decltype(resumable)>::Value;
    static ReportAndState run(const Value& self, Arguments& arguments) {
        return run_resumable(resumable(self), arguments);
    }
    static State warm_up(const Value& self, Arguments& arguments) {
        return python::warm_up(resumable(self), arguments);
    }
};
// The methods of the class, with its own before them.
template <auto resumable>
Functions with_resumable_runs(Functions methods) {
    using Runs = ResumableRuns<resumable>;
    methods.push_back(
        method<"run_resumable", "wallet, snapshots, *, resume=None, flatten=False, hold=None, rebalance=False",
               Runs::run>(run_resumable_prose));
    methods.push_back(method<"warm_up", "wallet, snapshots, *, resume=None", Runs::warm_up>(warm_up_prose));
    return methods;
}

}  // namespace torvex::python
