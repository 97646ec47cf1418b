#include "wallet/paper/account.h"

#include <algorithm>

#include "wallet/opening.h"

namespace torvex {

double Account::position(const Symbol& symbol) const {
    const double* units = positions.find(symbol);
    return units ? *units : 0.0;
}

std::vector<Units> Account::held() const {
    std::vector<Units> held;
    for (const auto& [symbol, units] : positions) held.push_back({symbol, units});
    return held;
}

double Account::price(const Symbol& symbol, Mark mark) const {
    const Quote* quote = bars.find(symbol);
    if (!quote) return 0.0;
    if (mark == Mark::close || quote->bar_number != bar_number) return quote->bar.close;
    const double open = mark == Mark::open ? opening(quote->bar) : std::nan("");
    return std::isnan(open) ? quote->close_before : open;
}

double Account::closing_price(const Symbol& symbol) const {
    const Quote* quote = bars.find(symbol);
    return quote ? std::fmax(quote->bar.low, std::fmin(quote->bar.close, quote->bar.high)) : 0.0;
}

std::vector<Symbol> Account::closing_order(std::span<const Units> open) const {
    struct Held {
        bool is_short;
        std::uint64_t price;  // the bits of a positive real sort as the real does
        Symbol symbol;
        auto operator<=>(const Held&) const = default;
    };
    std::vector<Held> held;
    for (const auto& [symbol, units] : open) {
        held.push_back({units < 0.0, std::bit_cast<std::uint64_t>(price(symbol)), symbol});
    }
    std::ranges::sort(held);
    const auto symbols = held | std::views::transform(&Held::symbol);
    return {symbols.begin(), symbols.end()};
}

void Account::drop_all_orders() {
    pending.clear();
    protective.clear();
    limits.clear();
}

}  // namespace torvex
