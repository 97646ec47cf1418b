// How the capital of a portfolio goes back to the weights of its children: in cash as far as that goes, and
// then by making positions smaller.
#pragma once

#include <span>

#include "portfolio/marks.h"
#include "wallet/ledger.h"

namespace torvex {

inline bool is_weight(double weight) { return weight >= 0.0 && std::isfinite(weight); }

// Each child's part of a sum of money. Where the weights come to nothing the first child has all of it.
std::vector<double> split(double money, std::span<const double> weights);

// Moves cash from the ledgers that are worth more than their part to those that are worth less. Gives what each
// still has too much, for want of cash.
std::vector<double> move_cash(std::span<Ledger> ledgers, const Marks& marks, std::span<const double> weights);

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
