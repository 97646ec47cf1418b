#include "runtime/any_chain.h"

#include "base/text.h"
#include "runtime/candle_over.h"
#include "runtime/unstable.h"

namespace torvex {

std::string_view type_name(PayloadType type) {
    static constexpr std::string_view names[] = {"Real", "Bool", "Atom", "Candle", "Str", "Time", "Snapshot"};
    return names[static_cast<std::size_t>(type)];
}

template <class Out>
Result<Chain<Snapshot, Out>> AnyChain::into() && {
    if (auto* chain = std::get_if<Chain<Snapshot, Out>>(&held_)) return std::move(*chain);
    return refuse(fill("expected a {} expression, got {}", type_name(payload_type<Out>), type_name(type())));
}
template Result<Chain<Snapshot, double>> AnyChain::into() &&;
template Result<Chain<Snapshot, bool>> AnyChain::into() &&;
template Result<Chain<Snapshot, Atom>> AnyChain::into() &&;
template Result<Chain<Snapshot, Candle>> AnyChain::into() &&;
template Result<Chain<Snapshot, SharedText>> AnyChain::into() &&;

template <class Out>
Chain<Snapshot, Out> AnyChain::expect(std::string_view name) && {
    if (auto* chain = std::get_if<Chain<Snapshot, Out>>(&held_)) return std::move(*chain);
    throw InvariantFailure(
        fill("`{}` built a {} chain, expected {} — the per-symbol template was not probed at build time", name,
             type_name(type()), type_name(payload_type<Out>)));
}
template Chain<Snapshot, double> AnyChain::expect(std::string_view name) &&;
template Chain<Snapshot, bool> AnyChain::expect(std::string_view name) &&;

AnyChain chain_over_candle(Chain<Snapshot, Candle> outer, AnyChain inner) {
    return std::move(inner).take([&]<class Out>(Chain<Snapshot, Out> chain) {
        return AnyChain(Chain<Snapshot, Out>(CandleOver<Snapshot, Out>(std::move(outer), std::move(chain))));
    });
}

AnyChain unstable(AnyChain chain) {
    return std::move(chain).take([]<class Out>(Chain<Snapshot, Out> inner) {
        return AnyChain(Chain<Snapshot, Out>(Unstable<Snapshot, Out>(std::move(inner))));
    });
}

}  // namespace torvex
