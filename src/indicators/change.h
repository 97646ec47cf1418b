// What happened between two bars that follow each other: a new value, or an edge of a signal. On a bar
// without a value, and on the one after it, there is nothing to compare: neither gives an answer.
#pragma once

#include "runtime/operator.h"

namespace torvex {

template <class T, class Event>
struct Between {
    using Step = bool(T);
    static constexpr std::array sources{"inner"};
    Maybe<T> before{};

    MaybeBool push(Maybe<T> now) {
        const MaybeBool event = before && now ? MaybeBool(Event{}(*before, *now)) : MaybeBool();
        before = now;
        return event;
    }
    Readiness readiness(Readiness source) const { return source.then(1); }
    static constexpr auto fields() { return std::tuple{state("prev", &Between::before)}; }
};

template <class T>
using Change = Between<T, std::not_equal_to<T>>;
using BecameTrue = Between<bool, std::less<bool>>;
using BecameFalse = Between<bool, std::greater<bool>>;

}  // namespace torvex
