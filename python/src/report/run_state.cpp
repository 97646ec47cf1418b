// RunState: what a run needs to go on in another process.
#include "evaluation/run_state.h"

#include "python/src/report/report_classes.h"
#include "python/src/toolkit/hash.h"

namespace torvex::python {
namespace {

RunState make(Arguments& arguments) {
    Result<RunState> state = RunState::read(arguments.take<std::string_view>());
    if (!state) state = within("parsing resume state: ", std::move(state));
    return value_or_raise(std::move(state));
}

std::string strategy(const RunState& state) { return state.strategy.write(); }
std::string wallet(const RunState& state) { return state.wallet.write(); }
std::string write(const RunState& state) {
    return fill("RunState(kind='{}', bars_seen={}, last_bar={})", state.kind, state.bars_seen,
                state.last_bar ? std::to_string(*state.last_bar) : "None");
}
Ref reduce(const RunState& state) { return rebuilt_by_class<RunState>(state.write()); }

PyObject* compare(PyObject* self, PyObject* other, int operation) {
    const bool is_comparable = is_instance<RunState>(other) && (operation == Py_EQ || operation == Py_NE);
    if (!is_comparable) return Ref::to(Py_NotImplemented).release();
    const bool is_equal = *Shared<RunState>(self) == *Shared<RunState>(other);
    return to_python(is_equal == (operation == Py_EQ)).release();
}

// Of all but the two saved states.
Py_hash_t hash(PyObject* self) {
    const Shared<RunState> state(self);
    Hasher hasher;
    hasher.add(static_cast<std::uint32_t>(state->format_version)).add(state->kind).add(state->bars_seen);
    hasher.add(std::uint64_t{state->last_bar.has_value()});
    if (state->last_bar) hasher.add(static_cast<std::uint64_t>(*state->last_bar));
    return hasher.finish();
}

}  // namespace

template <>
const ClassRow& class_row<RunState>() {
    static const ClassRow row = {
        .name = "RunState",
        .doc =
            "All that a run needs to go on where it stopped: what its strategy has seen and holds, and its account.\n\n"
            "The methods `run_resumable` and `warm_up` of strategies return one, and take it as `resume`, in this process or\n"
            "in another:\n\n"
            "    text = state.to_json()\n"
            "    state = RunState(text)\n\n"
            "Its rules are not in it, nor are the settings and the costs of the account.",
        .constructor = constructor<"json", make>(),
        .methods = {method<"to_json", "", &RunState::write>(
                        "The state as JSON text, which the class reads back."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the state.")},
        .properties =
            {property<&RunState::format_version>("format_version", "The version of the saved form."),
             property<&RunState::kind>(
                 "kind",
                 "The kind of strategy that the state belongs to, as documents have it: \"single\", \"pairs\", \"basket\", \"multi\"\n"
                 "or \"portfolio\"."),
             property<&RunState::last_bar>(
                 "last_bar", "When the last bar with a time opened, in milliseconds since 1970, or None."),
             property<&RunState::bars_seen>("bars_seen", "How many bars all parts of the run have seen."),
             property<strategy>("strategy", "The state of the strategy, as JSON text."),
             property<wallet>(
                 "wallet",
                 "The account as JSON text, which `PaperWallet.restore_state` reads; \"null\" for a live one.")},
        .slots = {repr<write>(), slot<compare>(Py_tp_richcompare), slot<hash>(Py_tp_hash)},
        .advice = "a saved text becomes one by `RunState(text)`",
    };
    return row;
}

}  // namespace torvex::python
