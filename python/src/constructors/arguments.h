// What the functions that build indicators have in common: they read their arguments in the order of their
// signature, then check the values, and then put a core over copies of the chains they were given.
#pragma once

#include "indicators/makers.h"
#include "python/src/handles/handles.h"

namespace torvex::python {

// A family of module functions.
using Functions = std::vector<PyMethodDef>;

inline void check_periods(std::initializer_list<std::uint64_t> periods) {
    for (const std::uint64_t period : periods) {
        if (period == 0) raise(PyExc_ValueError, "period must be greater than 0");
    }
}

// source=None: the series that an AtomSource names, or else the bars that the indicator itself is fed.
using OptionalAtoms = std::optional<AnyAtomSource>;
inline OptionalAtoms take_atoms(Arguments& arguments) {
    const auto source = arguments.take<std::optional<Shared<AtomSource>>>();
    return source ? OptionalAtoms((*source)->chain) : std::nullopt;
}
inline Carrier<Candle> bars_of(OptionalAtoms atoms) {
    if (!atoms) return Chain<Candle, Candle>(Identity<Candle>());
    return over(make::current(), std::move(*atoms));
}
// Candles have neither a time nor overlays, so what reads those is fed atoms.
inline AnyAtomSource atoms_of(OptionalAtoms atoms) {
    return atoms ? std::move(*atoms) : AnyAtomSource(Chain<Atom, Atom>(Identity<Atom>()));
}

// A chain over atoms, for indicators that read whole bars beside their source.
Chain<Atom, double> require_candle_source(AnySource source);

// The multi-output indicator of an operator.
template <class... Ins, class... Operands>
AnyMulti multi(std::unique_ptr<Operator<Lines, Ins...>> op, Operands... operands) {
    const LineNames names = op->lines();
    return {names, over(std::move(op), std::move(operands)...)};
}
// Its source: one that reads candles is fed atoms here.
inline AnySource lifted(AnySource source) {
    return root_of(source) == Root::candle ? AnySource(under<Atom>(std::move(source))) : std::move(source);
}

}  // namespace torvex::python
