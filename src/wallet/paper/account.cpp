#include "wallet/paper/account.h"

#include <algorithm>

namespace torvex {

double Account::position(const Symbol& symbol) const {
    const double* units = positions.find(symbol);
    return units ? *units : 0.0;
}

double Account::price(const Symbol& symbol, Mark mark) const {
    const Quote* quote = bars.find(symbol);
    if (!quote) return 0.0;
    return mark == Mark::open && quote->bar_number == bar_number ? quote->bar.open : quote->bar.close;
}

double Account::equity(Mark mark) const {
    return marked_sum(funds, positions | std::views::transform([&](const auto& held) {
                                 return held.second * price(held.first, mark);
                             }));
}

double Account::equity_at(const Symbol& symbol, double at) const {
    const auto value = [&](const auto& held) {
        return held.first == symbol ? 0.0 : held.second * price(held.first);
    };
    return at * position(symbol) + funds + marked_sum(0.0, positions | std::views::transform(value));
}

OtherPositions Account::other_positions(const Symbol& symbol, Mark mark) const {
    std::vector<double> values;
    values.reserve(positions.size());
    for (const auto& [other, units] : positions) {
        const double value = units * price(other, mark);
        const bool is_unknown_long = std::isnan(value) && units > 0.0;
        if (other != symbol && !is_unknown_long) values.push_back(value);
    }
    const auto magnitude = [](double value) { return std::fabs(value); };
    return {marked_sum(0.0, values), marked_sum(0.0, values | std::views::transform(magnitude))};
}

std::vector<Symbol> Account::closing_order(const SymbolTable<double>& open) const {
    struct Held {
        bool is_short;
        std::uint64_t price;  // the bits of a positive real sort as the real does
        Symbol symbol;
        auto operator<=>(const Held&) const = default;
    };
    std::vector<Held> held;
    for (const auto& [symbol, units] : open) {
        if (is_flat(units)) continue;
        held.push_back({units < 0.0, std::bit_cast<std::uint64_t>(price(symbol)), symbol});
    }
    std::ranges::sort(held);
    const auto symbols = held | std::views::transform(&Held::symbol);
    return {symbols.begin(), symbols.end()};
}

bool Account::is_untouched() const {
    return positions.empty() && pending.empty() && protective.empty() && limits.empty();
}

void Account::drop_all_orders() {
    pending.clear();
    protective.clear();
    limits.clear();
}

}  // namespace torvex
