// Holds the last value of a source over the bars on which it has none, such as those between built bars.
#pragma once

#include "runtime/operator.h"

namespace torvex {

template <class T>
struct Latch {
    using Step = T(T);
    static constexpr std::array sources{"inner"};
    Maybe<T> held{};

    Maybe<T> push(Maybe<T> value) {
        if (value) held = value;
        return held;
    }
    Maybe<T> value() const { return held; }
    static constexpr auto fields() { return std::tuple{state("value", &Latch::held)}; }
};

}  // namespace torvex
