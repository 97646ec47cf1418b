#include "portfolio/rebalancing.h"

#include <algorithm>
#include <numeric>

#include "wallet/marked_sum.h"

namespace torvex {
namespace {

double sum(std::span<const double> values) { return std::accumulate(values.begin(), values.end(), 0.0); }

}  // namespace

std::vector<double> split(double money, std::span<const double> weights) {
    const double whole = sum(weights);
    std::vector<double> shares(weights.size());
    if (!(whole > 0.0 && std::isfinite(whole))) {
        shares.front() = money;
    } else {
        std::ranges::transform(weights, shares.begin(), [&](double weight) { return weight * money / whole; });
    }
    return shares;
}

std::vector<double> dues_of(std::span<const Ledger> ledgers, const Marks& marks,
                            std::span<const double> weights) {
    std::vector<double> equities;
    for (const Ledger& ledger : ledgers) equities.push_back(ledger.equity(marks));
    std::vector<double> dues = split(sum(equities), weights);
    double lacking = 0.0;
    for (std::size_t row = 0; row < dues.size(); ++row) {
        dues[row] -= equities[row];
        lacking += std::fmax(dues[row], 0.0);
    }
    return is_flat(lacking) ? std::vector<double>(dues.size()) : dues;
}

Remains remains_of(const Ledger& ledger, const Marks& marks, double due, double most) {
    const double equity = ledger.equity(marks) + due, gross = ledger.gross(marks);
    const double excess = gross - most * equity;
    if (is_flat(gross) || !(excess > tolerance(gross))) return {ledger.cash + due, 0.0};
    const double value = ledger.equity(marks) - ledger.cash;
    return {equity - value * (1.0 - excess / gross), excess};
}

std::vector<double> pay(std::span<Ledger> ledgers, std::span<double> dues, std::span<const double> least_cash) {
    double lacking = 0.0, given = 0.0;
    for (const double due : dues) lacking += std::max(due, 0.0);
    if (is_flat(lacking)) return {};
    const auto gift = [&](std::size_t row) {
        return std::clamp(-dues[row], 0.0, std::fmax(ledgers[row].cash - least_cash[row], 0.0));
    };
    for (std::size_t row = 0; row < dues.size(); ++row) given += gift(row);
    if (is_flat(given)) return {};
    std::vector<double> moved;
    for (std::size_t row = 0; row < dues.size(); ++row) {
        moved.push_back(dues[row] > 0.0 ? given * (dues[row] / lacking) : -gift(row));
        ledgers[row].cash += moved[row];
        dues[row] -= moved[row];
        if (is_flat(dues[row], moved[row])) dues[row] = 0.0;  // nobody makes positions smaller for a rounding
    }
    return moved;
}

std::vector<Units> proportional(std::span<const Holding> held, double missing) {
    const double whole = marked_sum(0.0, held | std::views::transform(&Holding::value));
    if (!(whole > 0.0 && missing > 0.0)) return {};
    const double left = 1.0 - std::fmin(missing / whole, 1.0);
    std::vector<Units> smaller;
    for (const Holding& holding : held) smaller.push_back({holding.symbol, holding.units * left});
    return smaller;
}

std::vector<Units> largest_first(std::span<const Holding> held, double missing) {
    std::vector<Holding> queue(held.begin(), held.end());
    std::ranges::sort(queue, [](const Holding& left, const Holding& right) {
        return std::tuple(-left.value(), left.symbol) < std::tuple(-right.value(), right.symbol);
    });
    std::vector<Units> smaller;
    for (const Holding& holding : queue) {
        if (!(missing > 0.0 && holding.value() > 0.0)) break;
        const double left = 1.0 - std::fmin(missing / holding.value(), 1.0);
        smaller.push_back({holding.symbol, holding.units * left});
        missing -= holding.value();
    }
    return smaller;
}

}  // namespace torvex
