#include "spec/language/made.h"

#include "runtime/component.h"
#include "runtime/over.h"
#include "strategies/shadow_run.h"

namespace torvex {

Result<ShadowRun> Given<ShadowRun>::take(const FieldValue& value, Builder& builder) {
    return builder.shadow_run(*std::get<RecordPtr>(value));
}

Chain<Snapshot, double> line_of(Chain<Snapshot, Lines> lines, std::size_t line) {
    return over(Component{line}, std::move(lines));
}

template <class Out, class... Ins>
Chain<Snapshot, Out> over_expressions(std::unique_ptr<Operator<Out, Ins...>> op,
                                      Chain<Snapshot, Ins>... sources) {
    return over<Snapshot>(std::move(op), std::move(sources)...);
}

template <class T>
using Of = Chain<Snapshot, T>;

template Of<double> over_expressions(OperatorOf<double(double)>, Of<double>);
template Of<double> over_expressions(OperatorOf<double(double, double)>, Of<double>, Of<double>);
template Of<bool> over_expressions(OperatorOf<bool(double)>, Of<double>);
template Of<bool> over_expressions(OperatorOf<bool(double, double)>, Of<double>, Of<double>);
template Of<Lines> over_expressions(OperatorOf<Lines(double)>, Of<double>);

template Of<bool> over_expressions(OperatorOf<bool()>);
template Of<bool> over_expressions(OperatorOf<bool(bool)>, Of<bool>);
template Of<bool> over_expressions(OperatorOf<bool(bool, bool)>, Of<bool>, Of<bool>);
template Of<double> over_expressions(OperatorOf<double(bool)>, Of<bool>);
template Of<double> over_expressions(OperatorOf<double(bool, double, double)>, Of<bool>, Of<double>,
                                     Of<double>);
template Of<bool> over_expressions(OperatorOf<bool(SharedText, SharedText)>, Of<SharedText>, Of<SharedText>);

template Of<double> over_expressions(OperatorOf<double(Candle)>, Of<Candle>);
template Of<Candle> over_expressions(OperatorOf<Candle(Candle)>, Of<Candle>);
template Of<Lines> over_expressions(OperatorOf<Lines(Candle)>, Of<Candle>);

template Of<Candle> over_expressions(OperatorOf<Candle(Atom)>, Of<Atom>);
template Of<double> over_expressions(OperatorOf<double(Atom)>, Of<Atom>);
template Of<bool> over_expressions(OperatorOf<bool(Atom)>, Of<Atom>);
template Of<SharedText> over_expressions(OperatorOf<SharedText(Atom)>, Of<Atom>);
template Of<Timestamp> over_expressions(OperatorOf<Timestamp(Atom)>, Of<Atom>);

}  // namespace torvex
