#include "live/checks.h"

#include <algorithm>

#include "wallet/rules.h"

namespace torvex {

LiveError cant_be_short(const Symbol& symbol) {
    return {fill("{} can't be sold short at this venue", symbol.str()), LiveError::Sense::refused};
}

std::unexpected<LiveError> below_least(const Symbol& symbol, const InstrumentGrid& grid, double price) {
    return decode_error(fill("an order for less than {} {} is below what its venue trades",
                             std::round(grid.least(price) * 1e9) / 1e9, symbol.str()));
}

bool is_meant(double held, double asked, double lots) {
    return !is_flat(asked - held) && (lots > 0.0 || is_flat(held));
}

bool is_too_little(const InstrumentGrid& grid, double held, double asked, double price) {
    const double units = grid.lots(std::fabs(asked - held));
    return grid.is_too_small(units, price > 0.0 ? price : std::numeric_limits<double>::infinity()) &&
           is_meant(held, asked, units);
}

std::optional<std::string> fault_of_share(double share) {
    if (share <= 1.01) return std::nullopt;
    return fill("a size of {} is {} times the account, which lends no money: it is a fraction, and {} % is {}",
                share, share, share, share / 100.0);
}

Answer<void> check_conflicts(const OrderFlow& flow, const Symbol& symbol, double held, double target) {
    const double others = flow.held(symbol) - held;
    if (!flow.venue().traits().is_spot && !is_flat(others, held) && others * target < 0.0) {
        return decode_error(
            fill("the account holds the other side of {}, and its venue nets the two", symbol.str()));
    }
    // Whoever set this target does not know yet that a stop has traded since.
    const auto has_sprung = [&](const LiveOrder& order) {
        return order.symbol == symbol && flow.is_own(order) && order.is_leg() && order.untold().units > 0.0;
    };
    if (flow.state.run && !only_shrinks(held, target) && std::ranges::any_of(flow.state.orders, has_sprung))
        return decode_error(fill("a stop or a take-profit of {} has traded meanwhile", symbol.str()));
    return {};
}

Answer<void> check_price(const Symbol& symbol, double fed, double traded) {
    constexpr double most = 2.0;  // that a price can move by between a bar and its order
    if (fed <= most * traded && traded <= most * fed) return {};
    return decode_error(
        fill("{} was fed at {}, and its venue trades it at {}: the bars are old, or of something else",
             symbol.str(), fed, traded));
}

}  // namespace torvex
