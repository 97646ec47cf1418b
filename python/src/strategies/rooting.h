// The chains of handles as strategies read them: over snapshots, and with the state that the handle has now.
// Whatever is done later with the handle, or with others that share its lines, does not reach them.
//
// A chain that names its series itself, with pick(), stays as it is. One over bars reads the only bar with
// prices, which must be of the symbol `own` where one is given; a bar without it is passed over, and one with
// several series stops the run. A chain that reads none, such as every(20) or monthly(), steps on all that count for
// the strategy.
#pragma once

#include "python/src/feed/input.h"
#include "python/src/handles/handles.h"
#include "strategies/trade_rules.h"

namespace torvex::python {

using OwnSymbol = std::optional<Symbol>;

// Chains over plain numbers are refused.
Signal rooted(const AnySignal& signal, const OwnSymbol& own = {});
Source rooted(const AnySource& source, const OwnSymbol& own = {});

// Whether a chain reads bars and leaves open of which series.
template <class Out, class... Constant>
bool is_unrooted(const Carrier<Out, Constant...>& handle) {
    return std::visit(
        []<class Held>(const Held& held) {
            if constexpr (requires { typename Held::Input; }) {
                using In = Held::Input;
                const bool reads_bars = held->shape().reads_input || held->shape().reads_more;
                return (std::is_same_v<In, Candle> || std::is_same_v<In, Atom>)&&reads_bars;
            } else {
                return false;
            }
        },
        handle);
}

}  // namespace torvex::python
