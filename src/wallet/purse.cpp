#include "wallet/purse.h"

#include <algorithm>

#include "wallet/fitting.h"
#include "wallet/wallet.h"

namespace torvex {
namespace {

// The units that stay while an order goes to its target: none of a position that it turns round, which it ends first.
double staying(const Claim& claim) { return claim.held * claim.asked > 0.0 ? std::fabs(claim.held) : 0.0; }
double going(const Claim& claim) { return (std::fabs(claim.held) - staying(claim)) * claim.price; }

}  // namespace

Deal Purse::deal(const Claim& claim) const {
    const bool costs = account && !is_flat(claim.change(), claim.held);
    return costs ? account->deal_at_open(claim.symbol, claim.change()) : Deal{claim.price, 0.0};
}

// The value for which there is room beside all else, where that is less than the target's. `whole` is the gross value
// before all orders.
std::optional<double> Purse::room(const Deal& deal, const Claim& claim, double whole) const {
    const double held = std::fabs(claim.held), size = std::fabs(claim.target);
    const double others = gross - staying(claim) * claim.price;
    // A position that changes its side may find its room taken by another.
    const bool is_taken = others + (account ? held : size) * claim.price - whole > tolerance(whole);
    if (!is_taken && (size <= held || is_flat(size - held, held))) return std::nullopt;
    const double left = equity + claim.held * (deal.price - claim.price) - deal.commission;
    if (!claim.ceiling.is_exceeded(size * deal.price, left, others)) return std::nullopt;
    return claim.ceiling.multiple * left - others;
}

// Gives why the target is not what was asked for.
std::optional<WalletError> Purse::cut(Claim& claim, double whole) const {
    const bool may_shrink = account && claim.is_share;
    const Fitted fitted =
        fit_order(claim.held, claim.asked, !may_shrink, [&](double target) -> std::optional<Limits> {
            claim.target = target;
            const Deal deal = this->deal(claim);
            if (account && !is_price(deal.price)) return std::nullopt;
            return Limits{deal, claim.ceiling, cash, room(deal, claim, whole)};
        });
    claim.target = fitted.target;
    return fitted.error;
}

void Purse::fit(std::vector<Claim>& claims) {
    std::ranges::sort(claims, {}, &Claim::turn);
    const double whole = gross;
    for (const Claim& claim : claims) gross -= going(claim);
    for (Claim& claim : claims) {
        const std::optional<WalletError> error = cut(claim, whole);
        if (error && (!claim.is_share || is_flat(claim.change()))) {
            claim.refusal = error;
            gross += going(claim);
            continue;
        }
        const Deal deal = this->deal(claim);
        cash -= claim.change() * deal.price + deal.commission;
        equity -= claim.change() * (deal.price - claim.price) + deal.commission;
        gross += (std::fabs(claim.target) - staying(claim)) * claim.price;
    }
}

}  // namespace torvex
