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
    std::vector<double> parts(weights.size());
    if (!(whole > 0.0 && std::isfinite(whole))) {
        parts.front() = money;
    } else {
        std::ranges::transform(weights, parts.begin(), [&](double weight) { return weight * money / whole; });
    }
    return parts;
}

std::vector<double> move_cash(std::span<Ledger> ledgers, const Marks& marks, std::span<const double> weights) {
    std::vector<double> excess;
    for (const Ledger& ledger : ledgers) excess.push_back(ledger.equity(marks));
    const std::vector<double> wanted = split(sum(excess), weights);
    double lacking = 0.0, given = 0.0;
    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        excess[row] -= wanted[row];
        lacking += std::fmax(-excess[row], 0.0);
    }
    if (is_flat(lacking)) return std::vector<double>(ledgers.size());

    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        const double gift = std::clamp(excess[row], 0.0, std::fmax(ledgers[row].cash, 0.0));
        ledgers[row].cash -= gift;
        given += gift;
        if (excess[row] > 0.0) excess[row] -= gift;
    }
    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        if (excess[row] < 0.0) ledgers[row].cash += given * (-excess[row] / lacking);
        excess[row] = std::fmax(excess[row], 0.0);
    }
    return excess;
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
