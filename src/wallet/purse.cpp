#include "wallet/purse.h"

#include <algorithm>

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

// Gives why the target is not what was asked for. `whole` is the gross value before all orders.
std::optional<WalletError> Purse::cut_at(const Deal& deal, Claim& claim, double whole) const {
    const double held = claim.held, asked = claim.target, kept = staying(claim),
                 others = gross - kept * claim.price;
    if (!is_price(deal.price)) {  // the bar is too thin for the order
        claim.target = std::copysign(kept, held);
        return WalletError::non_positive_price;
    }
    std::optional<WalletError> error;
    const double cost = claim.change() * deal.price + deal.commission;
    if (asked > held && claim.ceiling.lacks_cash(cost, cash)) {
        // Whoever has lost everything can still buy back what he is short of.
        const double carried = held + claim.change() * std::fmax(cash, 0.0) / cost;
        claim.target = std::fmax(carried, std::fmin(asked, 0.0));
        error = WalletError::insufficient_funds;
    }
    // A position that changes its side may find its room taken by another.
    const double size = std::fabs(asked), growth = size - std::fabs(held),
                 counted = account ? std::fabs(held) : size;
    const double left = equity + held * (deal.price - claim.price) - deal.commission;
    const bool grows =
        (growth > 0.0 && !is_flat(growth, held)) || others + counted * claim.price - whole > tolerance(whole);
    if (grows && claim.ceiling.is_exceeded(size * deal.price, left, others)) {
        const double room = (claim.ceiling.multiple * left - others) / deal.price;
        const double least = account && claim.is_share && !error ? 0.0 : kept;
        const double carried = std::fmax(room, least);
        claim.target =
            std::copysign(error ? std::fmin(carried, std::fabs(claim.target)) : carried, claim.target);
        if (!error) error = WalletError::exposure_limit;
    }
    return error;
}

// What an order costs depends on its size.
std::optional<WalletError> Purse::cut(Claim& claim, double whole) const {
    std::optional<WalletError> error;
    for (int step = 0; step < kFittingSteps && !claim.only_shrinks(); ++step) {
        const double before = claim.target;
        const std::optional<WalletError> cut = cut_at(deal(claim), claim, whole);
        if (cut) error = cut;
        if (!cut || !account || std::fabs(before - claim.target) <= tolerance(before)) break;
    }
    return error;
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
