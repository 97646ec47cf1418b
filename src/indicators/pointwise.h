// Functions of one value, bar by bar: a chain through one of them is ready with its source.
#pragma once

#include "runtime/operator.h"

namespace torvex {

template <MaybeReal function(double)>
struct Pointwise {
    using Step = double(double);
    static constexpr bool saves_value = false;

    MaybeReal push(double x) const { return function(x); }
    Readiness readiness(Readiness source) const { return source; }
};

namespace pointwise {

inline MaybeReal number_or_nothing(double x) { return std::isfinite(x) ? MaybeReal(x) : MaybeReal(); }

inline MaybeReal abs(double x) { return std::fabs(x); }
inline MaybeReal sign(double x) { return std::isnan(x) ? MaybeReal() : double(x > 0.0) - double(x < 0.0); }
inline MaybeReal sqrt(double x) { return x >= 0.0 ? MaybeReal(std::sqrt(x)) : MaybeReal(); }
inline MaybeReal tanh(double x) { return number_or_nothing(std::tanh(x)); }
inline MaybeReal sigmoid(double x) { return number_or_nothing(1.0 / (std::exp(-x) + 1.0)); }

}  // namespace pointwise

using Abs = Pointwise<pointwise::abs>;
using Sign = Pointwise<pointwise::sign>;
using Sqrt = Pointwise<pointwise::sqrt>;
using Tanh = Pointwise<pointwise::tanh>;
using Sigmoid = Pointwise<pointwise::sigmoid>;

}  // namespace torvex
