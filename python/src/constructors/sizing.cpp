// Recipes for the size of a position.
#include "indicators/sizing.h"

#include "python/src/constructors/families.h"
#include "runtime/leaves/pick.h"

namespace torvex::python {
namespace {

// The series that a recipe reads out of the strategy's snapshots.
Chain<Snapshot, Atom> picked(OptionalAtoms atoms) {
    // A default Pick names no series, so the recipe reads the only priced one of the snapshot.
    if (!atoms) return Pick();
    // Has to precede the conversion below, so that atoms not rooted at a snapshot end in a
    // ValueError that names the remedy.
    if (root_of(*atoms) != Root::snapshot) {
        raise(PyExc_ValueError, "source must be snapshot-rooted (a pick()); sizing recipes read the snapshot");
    }
    return under<Snapshot>(std::move(*atoms));
}

void check_positive(double value, std::string_view name) {
    // Written as a negation to refuse NaN as well: every comparison with NaN is false, so `value
    // <= 0.0` would let it pass.
    if (!(value > 0.0)) raise(PyExc_ValueError, fill("{} must be > 0", name));
}

// With a risk_frac of 0.01 and an atr_multiple of 2, a move of two average true ranges against the
// position costs 1 % of the account.
AnySource atr_risk(Arguments& arguments) {
    const auto risk_frac = arguments.take<double>(), atr_multiple = arguments.take<double>();
    const auto period = arguments.take<std::uint64_t>();
    OptionalAtoms source = take_atoms(arguments);
    // The checks start once all arguments are taken, so an argument that cannot be taken is
    // reported before a value out of range.
    check_positive(risk_frac, "risk_frac");
    check_positive(atr_multiple, "atr_multiple");
    check_periods({period});
    // The recipe wants the period ahead of the two factors, unlike the Python signature. Both
    // factors are doubles, so swapping them would still compile.
    return value_or_raise(torvex::atr_risk(picked(std::move(source)), period, risk_frac, atr_multiple));
}

AnySource vol_target(Arguments& arguments) {
    const auto target = arguments.take<double>();
    const auto window = arguments.take<std::uint64_t>();
    const auto bars_per_year = arguments.take<double>();
    OptionalAtoms source = take_atoms(arguments);
    check_positive(target, "target");
    check_periods({window});
    check_positive(bars_per_year, "bars_per_year");
    // The recipe returns a result that may hold an error of its own, which value_or_raise passes
    // on to Python.
    return value_or_raise(torvex::vol_target(picked(std::move(source)), target, window, bars_per_year));
}

}  // namespace

Functions sizing_functions() {
    return {
        function<"vol_target", "target, window, bars_per_year, source=None", vol_target>(
            "Sizes a position so that its annual volatility is `target`, where 0.15 is 15 %.\n\n"
            "The volatility is the deviation of the last `window` log returns of the close,\n"
            "over `bars_per_year` bars. Reads the snapshot's only priced series unless\n"
            "`source=` names one with `pick()`."),
        function<"atr_risk", "risk_frac, atr_multiple, period=14, source=None", atr_risk>(
            "Sizes a position so that a move of `atr_multiple` average true ranges against\n"
            "it costs `risk_frac` of the account.\n\n"
            "Reads the snapshot's only priced series unless `source=` names one with\n"
            "`pick()`."),
    };
}

}  // namespace torvex::python
