// Whose share a fill of the account is. What is traded for the children together is more or less than they asked for, and in
// the end every unit has an owner.
#pragma once

#include "portfolio/clearing.h"

namespace torvex {

inline constexpr double kLot = 0.001;  // of a position: what an order of whole lots may miss of it

// A stop is for all that its owner holds, who may have a little more by now: siblings shift what orders come to, and a process that
// has died may have given him another size. This share of a holding is all of it.
inline constexpr double kAll = 0.95;

// Whether an order has filled in part. Venues tell the same size with another rounding.
inline bool is_cut(const Fill& fill) {
    return !is_flat(std::fmax(fill.requested_units - fill.units, 0.0), fill.requested_units);
}

inline Side side_of(double units) { return units < 0.0 ? Side::sell : Side::buy; }

// What those who asked for it get of an order that the account has filled: each what he asked for, at its value by then. What
// the account could not carry is missing from those who wanted more of the position, before those who leave it: where one
// covers 10, another buys 5, and 8 were filled, all 8 are the first one's.
Moves shares_of(const Clearing& clearing, const Flow& flow, const Fill& fill);

// Who is meant by a fill that answers no order of theirs: by a stop, by the user who has closed all, or by what a process has
// ordered that died before it was saved. Nothing, where that can't be told.
Moves shares_of_found(Clearing& clearing, const Fill& fill);

// Everybody is out of a symbol. What the children had asked for before is void.
Moves shares_of_all(Clearing& clearing, const Fill& fill);

// Gives units to the children that hold the symbol on the account's side. What only closes takes no more than they have.
void share_among_holders(Clearing& clearing, const Symbol& symbol, double units, Moves& shares,
                         bool only_closes = false);

// Shares out what a fill leaves once those whom it is for have their shares. What is nobody's is given up first, and what no
// child can take is nobody's.
void share_rest(Clearing& clearing, const Fill& fill, Moves& shares);

}  // namespace torvex
