// What all ledgers ask for in one symbol, netted: the account's order is for that.
#pragma once

#include "portfolio/clearing.h"

namespace torvex {

struct Net {
    Flow flow{};
    double held = 0.0;    // by the account, in signed units
    double shares = 0.0;  // the targets of those who want shares of their accounts
    double ceiling = std::numeric_limits<double>::infinity();  // the lowest

    void add(const Move& move);
    double target() const;
    double growth() const;
    double shrinkage() const { return std::fmax(std::fabs(held) - std::fabs(target()), 0.0); }
    void cut(double units);   // takes them from those who make the position larger
    bool is_crossed() const;  // whether the children can trade it all with each other
};

// Of the requests, once they are settled, and of what siblings have asked for before and still wait for.
SymbolTable<Net> netted(const Clearing& clearing, const Wallet& account);

// The value by which the positions are to grow, and by which the account can still carry more.
struct Growth {
    double asked = 0.0, room = 0.0;

    bool is_tight() const { return asked > 0.5 * room; }
};
Growth growth_of(const Clearing& clearing, const Wallet& account, const SymbolTable<Net>& nets);

// A sibling that has lost more than it had takes room from the others. They share what is left alike: the first orders
// would take it all, and of a pair only one leg.
void fit_to_room(SymbolTable<Net>& nets, const Clearing& clearing, const Growth& growth);

}  // namespace torvex
