// How an order is cut to what can be carried, with its costs. A paper account cuts what comes to fill, and a purse what
// its owner asks for: so a child of a portfolio trades what it would alone.
#pragma once

#include <algorithm>
#include <optional>

#include "wallet/costs/deal.h"
#include "wallet/rules.h"

namespace torvex {

// The part of some shares of an account that it can carry. Orders that are cut to it together leave each other room: the
// account fits one after another, and what is sold short comes first.
inline double part_carried(double shares, double most) {
    return Ceiling{most}.is_exceeded(shares, 1.0, 0.0) ? std::fmax(most, 0.0) / shares : 1.0;
}

// What an order for a target comes up against.
struct Limits {
    Deal deal;  // what it comes to
    Ceiling ceiling;
    double cash;
    std::optional<double> room;  // the value for which there is room beside all else, where that is too little
};

struct Fitted {
    double target;
    std::optional<WalletError> error{};  // why it is not what was asked for
};

// One step, at the costs of the order as it is.
inline Fitted cut(double held, double target, const Limits& limits) {
    const auto& [deal, ceiling, cash, room] = limits;
    const double traded = target - held, cost = traded * deal.price + deal.commission;
    Fitted fitted{target};
    if (traded > 0.0 && ceiling.lacks_cash(cost, cash)) {
        // Only what is traded shrinks. Scaling the whole target would sell from a position that was to grow.
        const double bought = traded * std::clamp(cash / cost, 0.0, 1.0);
        fitted = {held + bought, WalletError::insufficient_funds};
        if (fitted.target * target < 0.0) fitted.target = 0.0;
    }
    if (!room) return fitted;
    const double carried = target * std::clamp(*room / (deal.price * std::fabs(target)), 0.0, 1.0);
    if (!fitted.error) return {carried, WalletError::exposure_limit};
    // A lack of cash never turns a purchase into a sale.
    fitted.target = std::max(held, std::min(carried, fitted.target));
    return fitted;
}

// What an order costs depends on its size, so it shrinks in steps. `limits_of` a target are none where the bar is too thin for
// it. An order that `keeps_held` takes nothing away where there is no room for more.
Fitted fit_order(double held, double asked, bool keeps_held, auto limits_of) {
    const double kept = held * asked > 0.0 ? held : 0.0;
    Fitted fitted{asked};
    for (int step = 0; step < kFittingSteps && !only_shrinks(held, fitted.target); ++step) {
        const std::optional<Limits> limits = limits_of(fitted.target);
        const Fitted next =
            limits ? cut(held, fitted.target, *limits) : Fitted{kept, WalletError::non_positive_price};
        if (!next.error) break;
        const bool has_settled = std::fabs(fitted.target - next.target) <= tolerance(fitted.target);
        fitted = next;
        if (has_settled) break;
    }
    if (keeps_held && fitted.error && std::fabs(fitted.target) < std::fabs(kept)) fitted.target = kept;
    return fitted;
}

}  // namespace torvex
