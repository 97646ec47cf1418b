// An indicator is an operator over its sources: over(make::sma(20), close) is a chain, and can be the next
// source.
#pragma once

#include "runtime/operator.h"

namespace torvex {

// A chain of an operator's kind and a root, such as Over<Atom, double(Candle)>. Each is compiled once, in
// runtime/over/, and an operator of a new kind needs a line in its node.h.
template <class In, class Step>
struct Over;
template <class In, class Out, class... Ins>
struct Over<In, Out(Ins...)> {
    static Chain<In, Out> chain(std::unique_ptr<Operator<Out, Ins...>> op, Chain<In, Ins>... sources);
};

template <class In, class Out, class... Ins>
Chain<In, Out> over(std::unique_ptr<Operator<Out, Ins...>> op,
                    std::type_identity_t<Chain<In, Ins>>... sources) {
    return Over<In, Out(Ins...)>::chain(std::move(op), std::move(sources)...);
}
template <class Core, class First, class... Rest>
requires requires { typename First::Input; }
auto over(Core core, First first, Rest... rest) {
    return over<typename First::Input>(make_operator(std::move(core)), std::move(first), std::move(rest)...);
}

}  // namespace torvex
