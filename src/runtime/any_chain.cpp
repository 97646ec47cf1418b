#include "runtime/any_chain.h"

#include "base/text.h"
#include "runtime/candle_over.h"
#include "runtime/unstable.h"

namespace torvex {
namespace {

template <class Out>
Result<Chain<Snapshot, Out>> into(AnyChain::Held&& held) {
    if (auto* chain = std::get_if<Chain<Snapshot, Out>>(&held)) return std::move(*chain);
    const auto found = static_cast<PayloadType>(held.index());
    return refuse(fill("expected a {} expression, got {}", type_name(payload_type<Out>), type_name(found)));
}

template <class Out>
Chain<Snapshot, Out> expected(AnyChain::Held&& held, std::string_view name) {
    if (auto* chain = std::get_if<Chain<Snapshot, Out>>(&held)) return std::move(*chain);
    const auto found = static_cast<PayloadType>(held.index());
    throw InvariantFailure(
        fill("`{}` built a {} chain, expected {} — the per-symbol template was not probed at build time", name,
             type_name(found), type_name(payload_type<Out>)));
}

}  // namespace

std::string_view type_name(PayloadType type) {
    static constexpr std::string_view names[] = {"Real", "Bool", "Atom", "Candle", "Str", "Time", "Snapshot"};
    return names[static_cast<std::size_t>(type)];
}

Result<Chain<Snapshot, double>> AnyChain::into_real() && { return into<double>(std::move(held_)); }
Result<Chain<Snapshot, bool>> AnyChain::into_bool() && { return into<bool>(std::move(held_)); }
Result<Chain<Snapshot, Atom>> AnyChain::into_atom() && { return into<Atom>(std::move(held_)); }
Result<Chain<Snapshot, Candle>> AnyChain::into_candle() && { return into<Candle>(std::move(held_)); }
Result<Chain<Snapshot, SharedText>> AnyChain::into_str() && { return into<SharedText>(std::move(held_)); }

Chain<Snapshot, double> AnyChain::expect_real(std::string_view name) && {
    return expected<double>(std::move(held_), name);
}
Chain<Snapshot, bool> AnyChain::expect_bool(std::string_view name) && {
    return expected<bool>(std::move(held_), name);
}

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
