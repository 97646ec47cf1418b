// The arithmetic of two chains of reals.
#pragma once

#include "indicators/ops/pointwise.h"

namespace torvex {

struct AddOp : Pointwise<double(double, double)> {
    double push(double left, double right) const { return left + right; }
};

struct SubOp : Pointwise<double(double, double)> {
    double push(double left, double right) const { return left - right; }
};

struct MulOp : Pointwise<double(double, double)> {
    double push(double left, double right) const { return left * right; }
};

// Nothing where the divisor is zero.
struct DivOp : Pointwise<double(double, double)> {
    MaybeReal push(double left, double right) const {
        return right == 0.0 ? MaybeReal() : MaybeReal(left / right);
    }
};

// Nothing where the power is not finite.
struct PowOp : Pointwise<double(double, double)> {
    MaybeReal push(double left, double right) const { return if_finite(std::pow(left, right)); }
};

// The right side wins ties, and every comparison with a NaN.
struct MaxOp : Pointwise<double(double, double)> {
    double push(double left, double right) const { return left > right ? left : right; }
};

struct MinOp : Pointwise<double(double, double)> {
    double push(double left, double right) const { return left < right ? left : right; }
};

}  // namespace torvex
