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

// The target as far as the cash goes. Whoever has lost everything can still buy back what he is short of.
double Purse::paid(const Deal& deal, const Claim& claim) const {
    const double cost = claim.change() * deal.price + deal.commission;
    if (claim.change() <= 0.0 || !claim.ceiling.lacks_cash(cost, cash)) return claim.target;
    const double bought = claim.change() * std::fmax(cash, 0.0) / cost;
    return std::fmax(claim.held + bought, std::fmin(claim.target, 0.0));
}

// The size for which there is room beside all else, where that is less than the target. `whole` is the gross value before
// all orders.
std::optional<double> Purse::room(const Deal& deal, const Claim& claim, double whole) const {
    const double held = std::fabs(claim.held), size = std::fabs(claim.target);
    const double others = gross - staying(claim) * claim.price;
    // A position that changes its side may find its room taken by another.
    const bool is_taken = others + (account ? held : size) * claim.price - whole > tolerance(whole);
    if (!is_taken && (size <= held || is_flat(size - held, held))) return std::nullopt;
    const double left = equity + claim.held * (deal.price - claim.price) - deal.commission;
    if (!claim.ceiling.is_exceeded(size * deal.price, left, others)) return std::nullopt;
    return (claim.ceiling.multiple * left - others) / deal.price;
}

// Gives why the target is not what was asked for.
std::optional<WalletError> Purse::cut_at(const Deal& deal, Claim& claim, double whole) const {
    const double asked = claim.target, kept = staying(claim);
    if (account && !is_price(deal.price)) {  // the bar is too thin for the order
        claim.target = std::copysign(kept, claim.held);
        return WalletError::non_positive_price;
    }
    const std::optional<double> room = this->room(deal, claim, whole);
    claim.target = paid(deal, claim);
    const bool lacks_cash = claim.target < asked;
    if (room) {
        const double least = account && claim.is_share && !lacks_cash ? 0.0 : kept;
        const double size = std::fmin(std::fmax(*room, least), std::fabs(claim.target));
        claim.target = std::copysign(size, claim.target);
    }
    if (lacks_cash) return WalletError::insufficient_funds;
    return room ? std::optional(WalletError::exposure_limit) : std::nullopt;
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
