// Comparisons of two chains of reals within a tolerance. A NaN on either side makes every one of them false,
// NeOp too. Equal infinities have no difference that could lie within it, so they are compared as they are.
#pragma once

#include "indicators/ops/pointwise.h"
#include "indicators/ops/tolerance.h"

namespace torvex {

struct Comparison : Pointwise<bool(double, double)> {
    Tolerance tolerance;

    explicit Comparison(Tolerance tolerance = {}) : tolerance(tolerance) {}
};

struct GtOp : Comparison {
    using Comparison::Comparison;
    bool push(double left, double right) const { return tolerance.is_above(left, right); }
};

struct GeOp : Comparison {
    using Comparison::Comparison;
    bool push(double left, double right) const {
        return left == right || left - right >= -tolerance.deadband(left, right);
    }
};

struct LtOp : Comparison {
    using Comparison::Comparison;
    bool push(double left, double right) const { return tolerance.is_above(right, left); }
};

struct LeOp : Comparison {
    using Comparison::Comparison;
    bool push(double left, double right) const {
        return left == right || left - right <= tolerance.deadband(left, right);
    }
};

struct EqOp : Comparison {
    using Comparison::Comparison;
    bool push(double left, double right) const {
        return left == right || std::fabs(left - right) <= tolerance.deadband(left, right);
    }
};

struct NeOp : Comparison {
    using Comparison::Comparison;
    bool push(double left, double right) const {
        return std::fabs(left - right) > tolerance.deadband(left, right);
    }
};

}  // namespace torvex
