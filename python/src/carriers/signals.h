// Signals as operands: they read false while they have no value, so that what combines them is always ready.
#pragma once

#include "python/src/carriers/carrier.h"
#include "runtime/signal_box.h"

namespace torvex::python {

inline AnySignal boxed(AnySignal signal) {
    return with_chain(std::move(signal), []<class In>(Chain<In, bool> chain) -> AnySignal {
        return Chain<In, bool>(SignalBox<In>(std::move(chain)));
    });
}

// A candle chain that is lifted to atoms has no value on an atom without a candle, so the box goes around the lift.
template <class In>
Chain<In, bool> boxed_under(AnySignal signal) {
    return SignalBox<In>(under<In>(std::move(signal)));
}

template <class Out, class... Ins, class... Signals>
Carrier<Out> over_signals(std::unique_ptr<Operator<Out, Ins...>> op, Signals... signals) {
    return with_input(common_root({root_of(signals)...}), [&]<class In>() -> Carrier<Out> {
        return over<In>(std::move(op), boxed_under<In>(std::move(signals))...);
    });
}
template <class Core, class... Signals>
auto over_signals(Core core, Signals... signals) {
    return over_signals(make_operator(std::move(core)), std::move(signals)...);
}

}  // namespace torvex::python
