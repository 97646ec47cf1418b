// The rules by which one symbol is traded, and the orders that follow from them.
#pragma once

#include "runtime/leaves/constant.h"
#include "snapshot/snapshot.h"
#include "wallet/wallet.h"

namespace torvex {

struct Position;

using Signal = Chain<Snapshot, bool>;
using Source = Chain<Snapshot, double>;

inline Signal constant_signal(bool value) { return Constant<Snapshot, bool>(value); }
inline Source constant_source(double value) { return Value<Snapshot>(value); }

// Whether a signal holds now: without a value it does not.
inline bool holds(const Signal& signal) { return signal->value().value_or(false); }
inline MaybeReal value_of(const std::optional<Source>& level) {
    return level ? (*level)->value() : MaybeReal();
}

// The same four levels guard a symbol, a pair or a basket's picks.
struct Levels {
    std::optional<Source> long_stop{}, long_target{}, short_stop{}, short_target{};

    // A level that the saved state lacks is handed null, or stays as it was built.
    template <FieldKind missing>
    static constexpr auto fields_with() {
        const auto level = [](const char* name, auto member) { return FieldOf<missing>()(name, member); };
        return std::tuple{level("long_stop", &Levels::long_stop), level("long_target", &Levels::long_target),
                          level("short_stop", &Levels::short_stop),
                          level("short_target", &Levels::short_target)};
    }
};

// Submits the levels of a side, each for all that is held.
void protect(Wallet& account, const Symbol& symbol, const std::optional<Source>& stop,
             const std::optional<Source>& target);

struct TradeRules : Levels {
    Signal enter_long = constant_signal(false), exit_long = constant_signal(false);
    Signal enter_short = constant_signal(false), exit_short = constant_signal(false);
    Source sizing = constant_source(1.0);  // the share of the account that an entry is for

    // Entries come before exits, and both before everything else. An entry on the other side turns the position
    // round. On a bar without a size nothing is done.
    void trade(Wallet& account, const Symbol& symbol, Position& position, bool rebalances) const;

    static constexpr auto signals() {
        return std::tuple{part("long", &TradeRules::enter_long), part("close_long", &TradeRules::exit_long),
                          part("short", &TradeRules::enter_short), part("close_short", &TradeRules::exit_short)};
    }
    static constexpr auto size() { return std::tuple{part("sizing", &TradeRules::sizing)}; }
    static constexpr auto fields() { return std::tuple_cat(signals(), fields_with<FieldKind::part>(), size()); }
    // The same where the symbol is one of many, whose levels may be new.
    static constexpr auto member_fields() {
        return std::tuple_cat(signals(), size(), fields_with<FieldKind::part_as_built>());
    }
};

}  // namespace torvex
