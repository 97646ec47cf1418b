#include "chains.h"
#include "indicators/crossing.h"
#include "indicators/ema.h"
#include "indicators/ops/arithmetic.h"
#include "indicators/ops/comparisons.h"
#include "indicators/ops/connectives.h"
#include "indicators/ops/functions.h"
#include "runtime/leaves/constant.h"

namespace torvex::bench {
namespace {

volatile double level = 1000.0;

void abs_by_hand(double* outputs) {
    for (const double price : prices()) *outputs++ = std::fabs(price);
}

void sqrt_by_hand(double* outputs) {
    for (const double price : prices()) *outputs++ = std::sqrt(price);
}

void div_by_hand(double* outputs) {
    const double divisor = level;
    for (const double price : prices()) {
        *outputs++ = divisor == 0.0 ? std::numeric_limits<double>::quiet_NaN() : price / divisor;
    }
}

bool is_above(double left, double right) {
    const double magnitude = std::max(std::fabs(left), std::fabs(right));
    return left - right > std::max(1e-12, 1e-9 * magnitude);
}

void gt_by_hand(double* outputs) {
    const double limit = level;
    for (const double price : prices()) *outputs++ = is_above(price, limit);
}

// A rule as documents have them: the price above its average, and above a level.
void rule_by_hand(double* outputs) {
    const double limit = level, alpha = 2.0 / 21.0;
    double average = prices()[0];
    for (const double price : prices()) {
        average = price * alpha + (1.0 - alpha) * average;
        *outputs++ = is_above(price, average) && is_above(price, limit);
    }
}

void crossing_by_hand(double* outputs) {
    bool was_above = true;
    double average = prices()[0];
    for (const double price : prices()) {
        average = price * 0.1 + 0.9 * average;
        const double tolerance = std::max(1e-12, 1e-9 * std::max(std::fabs(price), std::fabs(average)));
        const bool is_above = price - average > tolerance;
        *outputs++ = is_above && !was_above;
        was_above = is_above;
    }
}

const Comparisons operators([] {
    // The plain loop does next to nothing here: this is what it costs to hand values from node to node.
    compare_core("abs", 4.0, Abs{}, abs_by_hand);
    compare_core("sqrt", 2.0, Sqrt{}, sqrt_by_hand);
    const Chain<double, double> constant = Value<double>(level);
    compare_chain("price / level", 2.0, over(DivOp(), price(), constant), div_by_hand);
    compare_chain("price > level", 2.0, over(GtOp(), price(), constant), gt_by_hand);
    compare_chain("price > ema(20) and price > level", 2.0,
                  over(AndOp(), over(GtOp(), price(), over(Ema(20), price())), over(GtOp(), price(), constant)),
                  rule_by_hand);
    compare_chain("crosses_above ema(19)", 2.5, over(CrossesAbove{}, price(), over(Ema(19), price())),
                  crossing_by_hand);
});

}  // namespace
}  // namespace torvex::bench
