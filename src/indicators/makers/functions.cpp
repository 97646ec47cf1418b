#include "indicators/ops/functions.h"

#include "indicators/cumulative.h"
#include "indicators/log_exp.h"
#include "indicators/makers.h"
#include "indicators/ops/arithmetic.h"

namespace torvex::make {

OperatorOf<double(double)> abs() { return make_operator(Abs()); }
OperatorOf<double(double)> sign() { return make_operator(Sign()); }
OperatorOf<double(double)> sqrt() { return make_operator(Sqrt()); }
OperatorOf<double(double)> tanh() { return make_operator(Tanh()); }
OperatorOf<double(double)> sigmoid() { return make_operator(Sigmoid()); }
OperatorOf<double(double)> log(double base) { return make_operator(Log(base)); }
OperatorOf<double(double)> exp(double base) { return make_operator(Exp(base)); }

OperatorOf<double(double)> cum_sum() { return make_operator(CumSum()); }
OperatorOf<double(double)> cum_max() { return make_operator(CumMax()); }
OperatorOf<double(double)> cum_min() { return make_operator(CumMin()); }

OperatorOf<double(double, double)> add() { return make_operator(AddOp()); }
OperatorOf<double(double, double)> sub() { return make_operator(SubOp()); }
OperatorOf<double(double, double)> mul() { return make_operator(MulOp()); }
OperatorOf<double(double, double)> div() { return make_operator(DivOp()); }
OperatorOf<double(double, double)> pow() { return make_operator(PowOp()); }
OperatorOf<double(double, double)> max() { return make_operator(MaxOp()); }
OperatorOf<double(double, double)> min() { return make_operator(MinOp()); }

}  // namespace torvex::make
