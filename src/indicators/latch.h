// Holds the last value of a source over the bars on which it has none, such as those between built bars, and those that
// lack its series. So what reads it goes by the bars of the others that it reads.
#pragma once

#include "runtime/operator.h"

namespace torvex {

template <class T>
struct Latch {
    using Step = T(T);
    static constexpr std::array sources{"inner"};
    static constexpr bool fills_gaps = true;
    Maybe<T> held{};

    Maybe<T> push(Maybe<T> value) {
        if (value) held = value;
        return held;
    }
    Maybe<T> value() const { return held; }
    static constexpr auto fields() { return std::tuple{state("value", &Latch::held)}; }
};

}  // namespace torvex
