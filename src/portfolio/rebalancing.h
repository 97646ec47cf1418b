// How the capital of a portfolio goes back to the weights of its children: in cash, and on borrowed money, as far as that
// goes, and then by making positions smaller.
#pragma once

#include <span>

#include "portfolio/marks.h"
#include "wallet/ledger.h"

namespace torvex {

inline bool is_weight(double weight) { return weight >= 0.0 && std::isfinite(weight); }

// Each child's share of a sum of money. Where the weights come to nothing the first child has all of it.
std::vector<double> split(double money, std::span<const double> weights);

// What each ledger is to be given for its share of the whole, or to give where that is less than nothing.
std::vector<double> dues_of(std::span<const Ledger> ledgers, const Marks& marks,
                            std::span<const double> weights);

// What is left to a child that has given what it is due to, where it may hold `most` times what it owns.
struct Remains {
    double cash;    // what it owes by then, where that is less than nothing
    double excess;  // the value by which its positions are too large for it
};
Remains remains_of(const Ledger& ledger, const Marks& marks, double due, double most);

// Moves cash between the ledgers until the dues are used up, or each has but the least cash that it is left with. Gives what
// moved, and nothing where none did.
std::vector<double> pay(std::span<Ledger> ledgers, std::span<double> dues, std::span<const double> least_cash);

struct Holding {
    Symbol symbol;
    double units;  // signed
    double price;

    double value() const { return std::fabs(units) * price; }
};

// Gives the smaller positions that bring an amount of money in. What it does not name stays as it is.
using ScaleDown = std::vector<Units> (*)(std::span<const Holding> held, double missing);

std::vector<Units> proportional(std::span<const Holding> held, double missing);   // of each the same share
std::vector<Units> largest_first(std::span<const Holding> held, double missing);  // closes them one by one

}  // namespace torvex
