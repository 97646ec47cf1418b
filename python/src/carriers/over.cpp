#include "runtime/over.h"

#include "python/src/carriers/carrier.h"
#include "runtime/signal_box.h"

namespace torvex::python {
namespace {

template <class In, class Out, class... Constant>
Chain<In, Out> operand_under(Carrier<Out, Constant...> operand) {
    return under<In>(std::move(operand));
}
// The box goes around a candle chain that is fed atoms, which has no value on an atom without a candle.
template <class In>
Chain<In, bool> operand_under(AnySignal signal) {
    return SignalBox<In>(under<In>(std::move(signal)));
}

// Only bars give candles, and only atoms and snapshots give atoms.
template <class In, class T>
constexpr bool has_chains_of = true;
template <>
constexpr bool has_chains_of<double, Candle> = false;
template <>
constexpr bool has_chains_of<double, Atom> = false;
template <>
constexpr bool has_chains_of<Candle, Atom> = false;

}  // namespace

template <class Out, class... Ins>
Carrier<Out> over(std::unique_ptr<Operator<Out, Ins...>> op, typename OperandOf<Ins>::type... operands) {
    std::string fed_until = std::max({operands.fed_until...});
    Carrier<Out> made = with_input(common_root({root_of(operands)...}), [&]<class In>() -> Carrier<Out> {
        if constexpr ((has_chains_of<In, Ins> && ...)) {
            return over<In>(std::move(op), operand_under<In>(std::move(operands))...);
        } else {
            throw InvariantFailure("no handle holds such a chain");
        }
    });
    made.fed_until = std::move(fed_until);
    return made;
}

template Carrier<double> over(OperatorOf<double(double)>, AnySource);
template Carrier<double> over(OperatorOf<double(double, double)>, AnySource, AnySource);
template Carrier<bool> over(OperatorOf<bool(double)>, AnySource);
template Carrier<bool> over(OperatorOf<bool(double, double)>, AnySource, AnySource);
template Carrier<Lines> over(OperatorOf<Lines(double)>, AnySource);
template Carrier<Lines> over(OperatorOf<Lines(double, double)>, AnySource, AnySource);

template Carrier<bool> over(OperatorOf<bool(bool)>, AnySignal);
template Carrier<bool> over(OperatorOf<bool(bool, bool)>, AnySignal, AnySignal);
template Carrier<double> over(OperatorOf<double(bool)>, AnySignal);
template Carrier<double> over(OperatorOf<double(bool, double, double)>, AnySignal, AnySource, AnySource);
template Carrier<bool> over(OperatorOf<bool(SharedText, SharedText)>, AnyStrSource, AnyStrSource);

template Carrier<double> over(OperatorOf<double(Candle)>, Carrier<Candle>);
template Carrier<Lines> over(OperatorOf<Lines(Candle)>, Carrier<Candle>);

template Carrier<Candle> over(OperatorOf<Candle(Atom)>, AnyAtomSource);
template Carrier<double> over(OperatorOf<double(Atom)>, AnyAtomSource);
template Carrier<bool> over(OperatorOf<bool(Atom)>, AnyAtomSource);
template Carrier<SharedText> over(OperatorOf<SharedText(Atom)>, AnyAtomSource);

}  // namespace torvex::python
