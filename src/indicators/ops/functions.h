// Functions of one chain of reals. They give no value where they have no result, as the root of a negative
// number.
#pragma once

#include "indicators/ops/pointwise.h"

namespace torvex {

struct Abs : Pointwise<double(double)> {
    double push(double x) const { return std::fabs(x); }
};

struct Sign : Pointwise<double(double)> {
    MaybeReal push(double x) const {
        return std::isnan(x) ? MaybeReal() : MaybeReal(double(x > 0.0) - double(x < 0.0));
    }
};

struct Sqrt : Pointwise<double(double)> {
    MaybeReal push(double x) const { return x >= 0.0 ? MaybeReal(std::sqrt(x)) : MaybeReal(); }
};

struct Tanh : Pointwise<double(double)> {
    MaybeReal push(double x) const { return if_finite(std::tanh(x)); }
};

struct Sigmoid : Pointwise<double(double)> {
    MaybeReal push(double x) const { return if_finite(1.0 / (std::exp(-x) + 1.0)); }
};

}  // namespace torvex
