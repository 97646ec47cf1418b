#include "indicators/ops/comparisons.h"

#include "indicators/crossing.h"
#include "indicators/makers.h"
#include "indicators/ops/connectives.h"

namespace torvex::make {

OperatorOf<bool(double, double)> gt(Tolerance tolerance) { return make_operator(GtOp(tolerance)); }
OperatorOf<bool(double, double)> lt(Tolerance tolerance) { return make_operator(LtOp(tolerance)); }
OperatorOf<bool(double, double)> ge(Tolerance tolerance) { return make_operator(GeOp(tolerance)); }
OperatorOf<bool(double, double)> le(Tolerance tolerance) { return make_operator(LeOp(tolerance)); }
OperatorOf<bool(double, double)> eq(Tolerance tolerance) { return make_operator(EqOp(tolerance)); }
OperatorOf<bool(double, double)> ne(Tolerance tolerance) { return make_operator(NeOp(tolerance)); }

OperatorOf<bool(double, double)> crosses_above(Tolerance tolerance) {
    return make_operator(CrossesAbove(tolerance));
}
OperatorOf<bool(double, double)> crosses_below(Tolerance tolerance) {
    return make_operator(CrossesBelow(tolerance));
}
OperatorOf<bool(double, double)> document_crosses_above(Tolerance tolerance) {
    return make_operator(DocumentCrossing<GtOp>(tolerance));
}
OperatorOf<bool(double, double)> document_crosses_below(Tolerance tolerance) {
    return make_operator(DocumentCrossing<LtOp>(tolerance));
}

OperatorOf<bool(SharedText, SharedText)> same_text() { return make_operator(StrEqOp()); }
OperatorOf<bool(SharedText, SharedText)> other_text() { return make_operator(StrNeOp()); }

}  // namespace torvex::make
