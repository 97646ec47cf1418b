// Runs that release the interpreter lock, for the tests of how they are stopped.
#include <csignal>
#include <thread>

#include "python/src/toolkit/classes.h"
#include "python/src/toolkit/interrupt.h"

namespace torvex::python {
namespace {

// Steps through bars that take so long each, and sends a signal with the bar of that position. `stepped` receives how many
// bars it got.
void run(Arguments& arguments) {
    const std::vector<Snapshot> bars(arguments.take<std::uint64_t>());
    const auto signal_at = arguments.take<std::optional<std::uint64_t>>();
    const auto stepped = arguments.take<Ref>();
    const std::chrono::milliseconds pause(arguments.take<std::uint64_t>());

    SweepInterrupt interrupt;
    SnapshotSource source(bars);
    InterruptibleBars watched(source, interrupt);
    std::uint64_t count = 0;
    {
        const LockReleased released;
        for (BarsAhead ahead = watched.next(); !ahead.empty(); ahead = watched.next()) {
            if (count == signal_at) std::raise(SIGINT);
            ensure(&ahead.now() == &bars[count++], "bars come in order");
            if (pause.count() > 0) std::this_thread::sleep_for(pause);
        }
    }
    checked(PyList_Append(stepped.get(), to_python(count).get()));
    interrupt.raise_if_interrupted();
}

// Works on a thread of its own; with a signal, until it is told to stop.
std::uint64_t sweep(Arguments& arguments) {
    const auto signals = arguments.take<std::uint64_t>();
    SweepInterrupt interrupt;
    return run_watched(interrupt, [&] {
        for (std::uint64_t i = 0; i < signals; ++i) std::raise(SIGINT);
        while (signals > 0 && !interrupt.stop()) std::this_thread::yield();
        if (signals > 0) throw Stopped("interrupted");
        return std::uint64_t{42};
    });
}

// Calls Python from a thread of a run, as a factory for each symbol does.
void call_back(Arguments& arguments) {
    const KeptRef callback(arguments.take<Ref>());
    const LockReleased released;
    std::async(std::launch::async, [&] {
        const LockHeld lock;
        try {
            call(callback.get());
        } catch (const PythonError&) {
            stop_run("factory raised for symbol 'BTC'");
        }
    }).get();
}

void sleep(Arguments& arguments) {
    const auto milliseconds = arguments.take<std::uint64_t>();
    const LockReleased released;
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

PyMethodDef functions[] = {function<"run", "bars, signal_at, stepped, milliseconds=0", run>(""),
                           function<"sweep", "signals", sweep>(""),
                           function<"call_back", "callback", call_back>(""),
                           function<"sleep", "milliseconds", sleep>(""),
                           {}};
PyModuleDef definition = {
    PyModuleDef_HEAD_INIT, "long_runs", "", 0, functions, nullptr, nullptr, nullptr, nullptr};

}  // namespace
}  // namespace torvex::python

PyMODINIT_FUNC PyInit_long_runs() { return PyModuleDef_Init(&torvex::python::definition); }
