// The arithmetic of two chains of reals.
#pragma once

#include "indicators/ops/combine.h"

namespace torvex {

struct AddOp : Combine {
    using Step = double(double, double);
    double push(double left, double right) const { return left + right; }
};

struct SubOp : Combine {
    using Step = double(double, double);
    double push(double left, double right) const { return left - right; }
};

struct MulOp : Combine {
    using Step = double(double, double);
    double push(double left, double right) const { return left * right; }
};

// Nothing where the divisor is zero.
struct DivOp : Combine {
    using Step = double(double, double);
    MaybeReal push(double left, double right) const {
        return right == 0.0 ? MaybeReal() : MaybeReal(left / right);
    }
};

// Nothing where the power is not finite.
struct PowOp : Combine {
    using Step = double(double, double);
    MaybeReal push(double left, double right) const {
        const double power = std::pow(left, right);
        return std::isfinite(power) ? MaybeReal(power) : MaybeReal();
    }
};

// The right side wins ties, and every comparison with a NaN.
struct MaxOp : Combine {
    using Step = double(double, double);
    double push(double left, double right) const { return left > right ? left : right; }
};

struct MinOp : Combine {
    using Step = double(double, double);
    double push(double left, double right) const { return left < right ? left : right; }
};

}  // namespace torvex
