#include "indicators/bars_since.h"
#include "indicators/change.h"
#include "indicators/every.h"
#include "indicators/if_else.h"
#include "indicators/latch.h"
#include "indicators/makers.h"
#include "indicators/ops/connectives.h"

namespace torvex::make {

OperatorOf<bool(bool, bool)> and_() { return make_operator(AndOp()); }
OperatorOf<bool(bool, bool)> or_() { return make_operator(OrOp()); }
OperatorOf<bool(bool, bool)> xor_() { return make_operator(XorOp()); }
OperatorOf<bool(bool)> not_() { return make_operator(Not()); }

OperatorOf<bool(double)> changed() { return make_operator(Change<double>()); }
OperatorOf<bool(bool)> signal_changed() { return make_operator(Change<bool>()); }
OperatorOf<bool(bool)> became_true() { return make_operator(BecameTrue()); }
OperatorOf<bool(bool)> became_false() { return make_operator(BecameFalse()); }

OperatorOf<double(double)> latch() { return make_operator(Latch<double>()); }
OperatorOf<bool(bool)> signal_latch() { return make_operator(Latch<bool>()); }

OperatorOf<double(bool)> bars_since() { return make_operator(BarsSince()); }
OperatorOf<double(bool, double, double)> if_else() { return make_operator(IfElse()); }
OperatorOf<bool()> every(std::uint64_t period) { return make_operator(Every(period)); }

}  // namespace torvex::make
