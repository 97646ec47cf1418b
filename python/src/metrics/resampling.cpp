// The submodule `montecarlo`, and the settings of a Monte Carlo pass.
#include "base/long_series.h"
#include "montecarlo/resample.h"
#include "python/src/metrics/metric_classes.h"

namespace torvex::python {
namespace {

// --- MonteCarloConfig -------------------------------------------------------------------------------------

MonteCarloConfig make(Arguments& arguments) {
    // Takes the seven values in the order of the constructor's signature, and checks them only
    // afterwards. `scheme` and `null` are views that own no characters, so the config keeps a
    // parsed scheme and a bool in their place.
    const auto permutations = arguments.take<std::uint64_t>();
    const auto scheme = arguments.take<std::string_view>();
    const auto block = arguments.take<double>();
    const auto seed = arguments.take<std::uint64_t>();
    const auto ci_level = arguments.take<double>();
    const auto null = arguments.take<std::string_view>();
    const auto metrics = arguments.take<std::optional<std::vector<std::string>>>();
    // The name and the block length are parsed together, and a failure becomes a Python exception.
    // This comes before the test of `null`, so a call with both wrong hears of the scheme first.
    const ResampleScheme parsed = value_or_raise(parse_scheme(scheme, block));
    // Needed because only a bool is kept: without the test a misspelt "Rerun" would quietly count
    // as "none".
    if (null != "rerun" && null != "none") {
        raise(PyExc_ValueError, fill("unknown null `{}` (expected none | rerun)", null));
    }
    // None for `metrics` becomes an empty list, so from here on the two mean the same.
    return {.permutations = permutations,
            .scheme = parsed,
            .seed = seed,
            .ci_level = ci_level,
            .reruns = null == "rerun",
            .metrics = metrics.value_or(std::vector<std::string>())};
}

std::string write(const MonteCarloConfig& config) {
    return fill("MonteCarloConfig(permutations={}, scheme={}, seed={}, ci_level={})", config.permutations,
                text(config.scheme), config.seed, config.ci_level);
}

// --- resampling -------------------------------------------------------------------------------------------

// One row as a list. Rows share their numbers, since an object for each index would take five times the memory.
// A row may be long, so Ctrl-C is looked for on the way.
Ref next_row(Resampler& resampler, std::vector<Ref>& numbers) {
    // 1 << 20 is 1,048,576: a row of 3,000,000 indices looks for signals at its start and twice on
    // the way, which costs little beside the drawing.
    constexpr Py_ssize_t kIndicesBetweenLooks = 1 << 20;
    // The look at the start of each row also serves a matrix of many short rows, none of which
    // gets as far as the look inside the loop.
    checked(PyErr_CheckSignals());
    // The new list has empty places, which must all be filled before Python code sees it. That
    // holds if the resampler was made for as many bars as `numbers` has entries. If something
    // throws midway, the Ref drops the unfinished list.
    Ref row = Ref::owned(PyList_New(static_cast<Py_ssize_t>(numbers.size())));
    Py_ssize_t place = 0;
    resampler.draw([&](std::uint64_t index) {
        Ref& number = numbers[index];
        // Each number is made on first use and then kept for later places and rows. A matrix of
        // 1,000 rows over 1,000 bars needs at most 1,000 number objects for its 1,000,000 places.
        // The index is not checked here and must be below the size of `numbers`.
        if (!number) number = to_python(index);
        // PyList_SetItem takes over the reference it is given, so it gets a copy that is released
        // to it, and the one in `numbers` remains.
        checked(PyList_SetItem(row.get(), place, Ref(number).release()));
        if (++place % kIndicesBetweenLooks == 0) checked(PyErr_CheckSignals());
    });
    return row;
}

// `bars` comes in as a parameter because resample_index_matrix has to take `permutations` between
// it and the rest. The name, block and seed then follow in the same order for both functions.
Resampler take_resampler(Arguments& arguments, std::uint64_t bars) {
    const auto name = arguments.take<std::string_view>();
    const auto block = arguments.take<double>();
    const auto seed = arguments.take<std::uint64_t>();
    return Resampler(bars, value_or_raise(parse_scheme(name, block)), seed);
}

Ref resample_indices(Arguments& arguments) {
    const auto bars = arguments.take<std::uint64_t>();
    Resampler resampler = take_resampler(arguments, bars);
    // Asked before anything of this size is allocated, so that an excessive `n` is refused at once
    // and not halfway through.
    expect_room({bars, sizeof(Ref)});
    // Starts with empty references, which next_row fills in as indices come up.
    std::vector<Ref> numbers(bars);
    return next_row(resampler, numbers);
}
std::vector<Ref> resample_index_matrix(Arguments& arguments) {
    const auto bars = arguments.take<std::uint64_t>();
    const auto permutations = arguments.take<std::uint64_t>();
    Resampler resampler = take_resampler(arguments, bars);
    // The three factors are passed separately, since their product may not fit in 64 bits: 2**40
    // bars in 2**30 rows would make 2**70 places.
    expect_room({permutations, bars, sizeof(Ref)});
    std::vector<Ref> numbers(bars), rows;
    // One resampler serves all rows and its random state runs on from row to row, so the rows must
    // be drawn in this order, and drawing more of them does not change the earlier ones. Zero
    // permutations give an empty list.
    for (std::uint64_t i = 0; i < permutations; ++i) rows.push_back(next_row(resampler, numbers));
    return rows;
}

}  // namespace

template <>
const ClassRow& class_row<MonteCarloConfig>() {
    // The defaults stand in the constructor's signature text, as make takes its values without any
    // fallback but the one for `metrics`. The leading `*` lets the settings be passed by name
    // only.
    static const ClassRow row = {
        .name = "MonteCarloConfig",
        .doc =
            "How to test the metrics of a run against chance.\n\n"
            "    found = spec.evaluate(wallet, snapshots, montecarlo=MonteCarloConfig(metrics=[\"sharpe\"]))\n"
            "    found[\"montecarlo\"][\"metrics\"][0][\"p_value_rerun\"]\n\n"
            "Each metric has an entry with these values, as far as they are defined:\n\n"
            "- `observed`: the metric of the run itself.\n"
            "- `ci_lower`, `ci_upper`: where it lies in 95 of 100 cases (`ci_level`) if the account's own returns are drawn\n"
            "  anew, `permutations` times.\n"
            "- `std_error`: the standard deviation of these cases.\n"
            "- `p_value_rerun`: how often the strategy does at least as well by chance, from 0 to 1. It runs again on as\n"
            "  many markets whose bars are drawn anew; `null=\"none\"` leaves that out.\n\n"
            "Bars are drawn with repetition: some come up more than once, and others never. Those of all symbols stay\n"
            "together. So the p-value asks about timing alone, not about the choice of symbols, which keep their average\n"
            "gains.\n\n"
            "`scheme` says which bars stay together: \"iid\" none, \"moving-block\" always `block` of them, and\n"
            "\"stationary\" blocks of random length, `block` on average. Intervals want blocks, since returns hang\n"
            "together. The p-value of nearly any rule does better with `scheme=\"iid\"`: within a block a rule earns by\n"
            "its timing as before, which then passes for chance. One that reads a column needs it, or even a signal\n"
            "that knows tomorrow's price looks like luck. The p-value is careful with rules that only buy: where prices\n"
            "rise on average they earn most of it in any order, and only very good timing stands out.\n\n"
            "`metrics` are names such as \"sharpe\" or\n"
            "\"returns.total_pct\"; None takes the usual ones. The same `seed` gives the same result.",
        .constructor = constructor<"*, permutations=1000, scheme=\"stationary\", block=10.0, seed=0, "
                                   "ci_level=0.95, null=\"rerun\", metrics=None",
                                   make>(),
        .slots = {repr<write>()},
        .advice = "`MonteCarloConfig(permutations=1000)` says how to test it",
    };
    return row;
}

// The defaults for scheme, block and seed equal those of MonteCarloConfig. They should change
// together, or the orders drawn here would no longer be those of a run with default settings.
Functions resampling_functions() {
    return {
        function<"resample_indices", "n, *, scheme=\"stationary\", block=10.0, seed=0", resample_indices>(
            "A list of `n` indices below `n`, drawn at random: a new order for the bars of a run, in which some come\n"
            "up more than once and others never. It is the first row of `resample_index_matrix`."),
        function<"resample_index_matrix", "n, permutations, *, scheme=\"stationary\", block=10.0, seed=0",
                 resample_index_matrix>(
            "`permutations` such lists, drawn one after the other from the same `seed`. They are the orders behind\n"
            "the confidence intervals of a run with `n` bars and a `MonteCarloConfig` of the same settings.\n\n"
            "`scheme` is \"iid\", \"moving-block\" for blocks of `block` bars that stay together, or \"stationary\"\n"
            "for blocks of random length, `block` on average."),
    };
}

}  // namespace torvex::python
