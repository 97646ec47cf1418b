// Hull moving average: twice the weighted average over half the period, less the one over the whole period, in
// a third weighted average over the square root of the period. It follows the series closely and is still
// smooth.
#pragma once

#include "indicators/wma.h"

namespace torvex {

struct Hma {
    using Step = double(double);
    Stage<Wma> half, full;
    WmaState smooth;

    explicit Hma(std::size_t period)
        : half(Wma(std::max<std::size_t>(period / 2, 1))),
          full(Wma(period)),
          smooth(static_cast<std::size_t>(std::round(std::sqrt(period)))) {}

    MaybeReal push(MaybeReal x) {
        const MaybeReal near = half.push(x), far = full.push(x);
        return near && far ? smooth.update((*near + *near) - *far) : MaybeReal();
    }
    void push_all(const Slice<double>& x, MaybeReal* outputs) {
        MaybeReal near[kSlice], far[kSlice];
        half.push_slice(x.size(), x, near);
        full.push_slice(x.size(), x, far);
        for (std::size_t i = 0; i < x.size(); ++i) near[i] = (*near[i] + *near[i]) - *far[i];
        smooth.update_all({near, x.size()}, outputs);
    }
    bool is_full() const { return smooth.is_full(); }
    Readiness readiness(Readiness source) const { return full.readiness(source).then(smooth.period() - 1); }

    static constexpr auto stages() { return std::tuple{state("half", &Hma::half), state("full", &Hma::full)}; }
    static constexpr auto fields() { return std::tuple{state("smooth", &Hma::smooth)}; }
};

}  // namespace torvex
