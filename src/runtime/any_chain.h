// Chains whose types are known only at run time, such as the expressions of a document.
#pragma once

#include <variant>

#include "runtime/chain.h"
#include "snapshot/snapshot.h"

namespace torvex {

// What an indicator may take or give, and a value of any of these types: the types stand in one order.
enum class PayloadType : std::uint8_t { Real, Bool, Atom, Candle, Str, Time, Snapshot };
using PayloadValue = std::variant<double, bool, Atom, Candle, SharedText, Timestamp, Snapshot>;

std::string_view type_name(PayloadType type);
inline PayloadType type_of(const PayloadValue& value) { return static_cast<PayloadType>(value.index()); }

template <class T, class... Types>
consteval PayloadType type_among(std::type_identity<std::variant<Types...>>) {
    std::size_t position = 0;
    (void)((std::is_same_v<T, Types> || (++position, false)) || ...);
    return static_cast<PayloadType>(position);
}
template <class T>
constexpr PayloadType payload_type = type_among<T>(std::type_identity<PayloadValue>());

// A chain over snapshots with any output. Converting it to the type that a place needs uses it up.
class AnyChain {
public:
    // In the order of PayloadType.
    using Held = std::variant<Chain<Snapshot, double>, Chain<Snapshot, bool>, Chain<Snapshot, Atom>,
                              Chain<Snapshot, Candle>, Chain<Snapshot, SharedText>, Chain<Snapshot, Timestamp>>;

    template <class Out>
    AnyChain(Chain<Snapshot, Out> chain) : held_(std::move(chain)) {}

    PayloadType type() const { return static_cast<PayloadType>(held_.index()); }

    template <class Out>
    Result<Chain<Snapshot, Out>> into() &&;

    // For the templates of single symbols, whose type was checked before they are built: another type is an
    // InvariantFailure that names the template.
    template <class Out>
    Chain<Snapshot, Out> expect(std::string_view name) &&;

    // Calls action(chain) with the typed chain.
    decltype(auto) take(auto action) && { return std::visit(action, std::move(held_)); }

private:
    Held held_;
};

// A chain of any type over the candles that another one builds.
AnyChain chain_over_candle(Chain<Snapshot, Candle> outer, AnyChain inner);

// The same chain, declared stable as soon as it has warmed up.
AnyChain unstable(AnyChain chain);

}  // namespace torvex
