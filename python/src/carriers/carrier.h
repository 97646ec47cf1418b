// The chain behind a Python handle. What it is fed, its root, is known only at run time: a candle, an atom, a
// plain number or a snapshot. A handle may also hold a constant, which takes the root of what it is combined
// with.
#pragma once

#include "python/src/toolkit/convert.h"
#include "runtime/atom_over_candle.h"
#include "runtime/leaves/constant.h"
#include "runtime/leaves/identity.h"
#include "runtime/operator.h"
#include "snapshot/snapshot.h"

namespace torvex::python {

template <class Out, class... Constant>
struct Carrier : std::variant<Chain<Candle, Out>, Chain<Atom, Out>, Chain<double, Out>, Chain<Snapshot, Out>,
                              Constant...> {
    using Output = Out;
    using Carrier::variant::variant;

    // The last date that it was fed, or what it was made of, if the rows had dates and it remembers them.
    std::string fed_until{};

    // A carrier of constants also takes one that cannot hold any.
    template <std::same_as<Carrier<Out>> Rooted>
    Carrier(Rooted chain) : Carrier(std::visit([](auto& held) { return Carrier(std::move(held)); }, chain)) {}
};

using AnySource = Carrier<double, double>;
using AnySignal = Carrier<bool>;
using AnyStrSource = Carrier<SharedText, SharedText>;
using AnyAtomSource = Carrier<Atom>;

enum class Root { candle, atom, identity, snapshot, constant };

template <class Out, class... Constant>
Root root_of(const Carrier<Out, Constant...>& carrier) {
    return static_cast<Root>(carrier.index());
}

// Calls action with the chain of a carrier, a constant as one over atoms.
template <class Out, class... Constant>
auto with_chain(Carrier<Out, Constant...> carrier, auto action) {
    return std::visit(
        [&]<class Held>(Held& held) {
            if constexpr (std::is_same_v<Held, Out>) {
                return action(Chain<Atom, Out>(torvex::Constant<Atom, Out>(std::move(held))));
            } else {
                return action(std::move(held));
            }
        },
        carrier);
}

// --- operands under one root ------------------------------------------------------------------------------

// The root that all operands can share, or a TypeError. Constants alone are read as atoms.
Root common_root(std::initializer_list<Root> operands);

// The chain of an operand under a root that common_root gave.
template <class In, class Out, class... Constant>
Chain<In, Out> under(Carrier<Out, Constant...> operand) {
    return std::visit(
        []<class Held>(Held& held) -> Chain<In, Out> {
            if constexpr (std::is_same_v<Held, Chain<In, Out>>) {
                return std::move(held);
            } else if constexpr (std::is_same_v<Held, Out>) {
                return torvex::Constant<In, Out>(std::move(held));
            } else if constexpr (std::is_same_v<Held, Chain<Candle, Out>> && std::is_same_v<In, Atom>) {
                return AtomOverCandle<Out>(std::move(held));
            } else {
                throw InvariantFailure("a chain was asked for under a root that it does not have");
            }
        },
        operand);
}

// Calls build with the type of input that a root stands for, as build.template operator()<In>().
template <class Build>
auto with_input(Root root, Build build) {
    switch (root) {
        case Root::candle:
            return build.template operator()<Candle>();
        case Root::identity:
            return build.template operator()<double>();
        case Root::snapshot:
            return build.template operator()<Snapshot>();
        default:
            return build.template operator()<Atom>();
    }
}

// What an operator takes from a handle: a real or a text may be a constant.
template <class T>
struct OperandOf : std::type_identity<Carrier<T>> {};
template <>
struct OperandOf<double> : std::type_identity<AnySource> {};
template <>
struct OperandOf<SharedText> : std::type_identity<AnyStrSource> {};

// An operator over the chains of handles, under the root that they share. A signal among them reads false while
// it has no value, so that what combines signals is always ready. Compiled in over.cpp, for the types listed
// there.
template <class Out, class... Ins>
Carrier<Out> over(std::unique_ptr<Operator<Out, Ins...>> op, typename OperandOf<Ins>::type... operands);

}  // namespace torvex::python
