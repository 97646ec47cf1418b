#include "portfolio/shares.h"

#include <algorithm>

namespace torvex {
namespace {

// Shares units out among the moves by their weights.
void share_out(Moves& moves, double units, auto weight) {
    const double whole = sum(moves, weight);
    if (is_flat(whole)) return;
    for (Move& move : moves) move.delta += units * weight(move) / whole;
}

// Where the account itself has worked out what a share of it comes to, as a real one does, that is other units than by the
// last close. The target of each who asked changes as the account's did, and what that leaves falls to those who are to
// hold the symbol. That is also so with what is no more than a part of a lot: of children that hold against each other the
// account has next to nothing, and what is little to them is much of that.
void revalue(Moves& shares, const Clearing& clearing, const Symbol& symbol, double due) {
    const auto held = [&](const Move& share) { return clearing.ledgers[share.row].position(symbol); };
    const auto size = [&](const Move& share) { return std::fabs(held(share) + share.delta); };
    const double asked = sum(shares), target = clearing.position(symbol) + asked;
    if (is_flat(due - asked, due)) return;
    if (!is_flat(target) && std::fabs(due - asked) > kLot * sum(shares, size)) {
        for (Move& share : shares) share.delta += (held(share) + share.delta) * (due - asked) / target;
    }
    share_out(shares, due - sum(shares), size);
}

// What the account could not carry, or its market did not have. It is on a side that the order was for.
void leave_out(Moves& shares, const Clearing& clearing, const Flow& flow, const Fill& fill, double missing,
               Side side) {
    const auto growth = [&](const Move& share) {
        const double before = toward(side, clearing.ledgers[share.row].position(fill.symbol)),
                     after = before + toward(side, share.delta);
        return std::fmax(after - std::fmax(before, 0.0), 0.0);
    };
    const double not_grown = std::copysign(std::fmin(std::fabs(missing), sum(shares, growth)), missing);
    share_out(shares, not_grown, growth);
    // Those who leave go without the rest only as far as the account's position was to become smaller. Where they would
    // have made it larger, siblings have outgrown the account: it falls to them, with what else remains of the fill.
    const double rest = missing - not_grown;
    if (flow.is_at_venue) return share_out(shares, rest, traded_on(side));
    const double before = clearing.position(fill.symbol), target = before + sum(shares),
                 now = before + fill.signed_units();
    share_out(shares, rest * target >= 0.0 ? rest : now * target < 0.0 ? now : 0.0, traded_on(side));
}

}  // namespace

Moves shares_of(const Clearing& clearing, const Flow& flow, const Fill& fill) {
    // What the order came to at the open, before the account cut it. A gap can turn a purchase into a sale; where it was
    // the account's limit that did, it was for a purchase all the same.
    const bool goes_as_asked = is_cut(fill) && !is_flat(flow.delta, clearing.position(flow.symbol));
    const Side side = goes_as_asked ? side_of(flow.delta) : fill.side;
    const double due = toward(side, std::fmax(fill.requested_units, fill.units));
    Moves shares = flow.moves;
    revalue(shares, clearing, flow.symbol, due);
    if (const double missing = fill.signed_units() - due; missing != 0.0)
        leave_out(shares, clearing, flow, fill, missing, side);
    // Nobody is brought to a side on which he did not want to be.
    for (std::size_t i = 0; i < shares.size(); ++i) {
        double& share = shares[i].delta;
        const double before = clearing.ledgers[shares[i].row].position(flow.symbol),
                     wanted = before + flow.moves[i].delta;
        if (wanted > 0.0) share = std::fmax(share, -std::fmax(before, 0.0));
        if (wanted < 0.0) share = std::fmin(share, std::fmax(-before, 0.0));
    }
    return shares;
}

void share_among_holders(Clearing& clearing, const Symbol& symbol, double units, Moves& shares,
                         bool only_closes) {
    Moves held = clearing.holdings(symbol);
    for (Move& own : held) own.delta += sum(shares, moved_by(own.row));
    const double whole = sum(held);
    const auto weight = [&](const Move& own) {
        return is_flat(whole) || own.delta * whole > 0.0 ? std::fabs(own.delta) : 0.0;
    };
    const double weights = sum(held, weight);
    if (is_flat(weights)) return;
    if (only_closes && units * whole < 0.0) units = std::clamp(units, -weights, weights);
    for (const Move& own : held) {
        if (weight(own) > 0.0)
            shares.push_back({own.row, units * weight(own) / weights, clearing.next_id.take(), {}, true});
    }
}

void share_rest(Clearing& clearing, const Fill& fill, Moves& shares) {
    const std::uint64_t nobody = clearing.nobody();
    const double nobodys = clearing.ledgers[nobody].position(fill.symbol) + sum(shares, moved_by(nobody)),
                 rest = fill.signed_units() - sum(shares);
    const double given_up = nobodys * rest < 0.0 ? std::fmin(std::fabs(nobodys), std::fabs(rest)) : 0.0;
    const double shared = rest - std::copysign(given_up, rest);
    if (!is_flat(shared)) share_among_holders(clearing, fill.symbol, shared, shares, is_protective(fill.kind));
    const double left = fill.signed_units() - sum(shares);
    if (!is_flat(left, fill.units)) return shares.push_back({nobody, left, {}});
    // What is too little to count would add up over the fills, until the children hold something else than the account.
    const auto size = [](const Move& share) { return std::fabs(share.delta); };
    if (!shares.empty()) std::ranges::max_element(shares, {}, size)->delta += left;
}

}  // namespace torvex
