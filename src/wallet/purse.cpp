#include "wallet/purse.h"

#include <algorithm>

namespace torvex {
namespace {

// The units that stay while an order goes to its target: none of a position that it turns round, which it ends first.
double staying(const Claim& claim) { return claim.held * claim.asked > 0.0 ? std::fabs(claim.held) : 0.0; }
double going(const Claim& claim) { return (std::fabs(claim.held) - staying(claim)) * claim.price; }

}  // namespace

// Gives why the target is not what was asked for. `whole` is the gross value before all orders.
std::optional<WalletError> Purse::cut(Claim& claim, double whole) const {
    if (claim.only_shrinks()) return std::nullopt;
    std::optional<WalletError> error;
    const double held = claim.held, price = claim.price, kept = staying(claim), others = gross - kept * price;
    if (claim.asked > held && claim.ceiling.lacks_cash(claim.change() * price, cash)) {
        // Whoever has lost everything can still buy back what he is short of.
        const double carried = held + std::fmax(cash, 0.0) / price;
        claim.target = std::fmax(carried, std::fmin(claim.asked, 0.0));
        if (claim.target < claim.asked) error = WalletError::insufficient_funds;
    }
    // A position that changes its side may find its room taken by another.
    const double size = std::fabs(claim.target), counted = is_strict ? std::fabs(held) : size;
    const bool grows = size > std::fabs(held) || others + counted * price - whole > tolerance(whole);
    if (grows && claim.ceiling.is_exceeded(size * price, equity, others)) {
        const double room = (claim.ceiling.multiple * equity - others) / price;
        const double least = is_strict && claim.is_share && !error ? 0.0 : kept;
        claim.target = std::copysign(std::fmax(room, least), claim.target);
        if (!error) error = WalletError::exposure_limit;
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
        cash -= claim.change() * claim.price;
        gross += (std::fabs(claim.target) - staying(claim)) * claim.price;
    }
}

}  // namespace torvex
