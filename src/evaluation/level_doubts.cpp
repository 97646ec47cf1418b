#include "evaluation/level_doubts.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "metrics/positions.h"

namespace torvex {
namespace {

// The stops of long positions, say, and what they have closed.
struct Level {
    std::size_t closed = 0, at_once = 0, at_open = 0, wrong = 0;
    std::optional<Symbol> symbol{};  // one of theirs
};
using Levels = std::map<std::tuple<std::uint64_t, OrderKind, Side>, Level>;  // of each child of a portfolio

// A stop of a long lies below the price, and so does the take-profit of a short.
bool belongs_below(OrderKind kind, Side position) {
    return (kind == OrderKind::stop) == (position == Side::buy);
}

// The last close before a bar.
double close_before(std::span<const Snapshot> bars, std::uint64_t bar, const Symbol& symbol) {
    while (bar > 0) {
        const Candle* candle = bars[--bar].bar_of(symbol);
        if (candle && candle->has_price()) return candle->close;
    }
    return std::numeric_limits<double>::quiet_NaN();
}

// Whether an order was filled at the open, as one is whose level had been passed before.
bool is_at_open(std::span<const Snapshot> bars, const BarFill& fill) {
    constexpr double slippage = 0.05;  // as a share of the bar's range
    const Candle* candle = bars[fill.bar].bar_of(fill.fill.symbol);
    return candle && std::abs(fill.fill.price - candle->open) <= slippage * (candle->high - candle->low);
}

// A stop that sells fills at its level or below, and a take-profit at its level or above. So the level was on the wrong
// side for certain where the fill lies beyond both the entry and the last close.
bool was_wrong(const Trade& trade, OrderKind kind, double close) {
    if (belongs_below(kind, trade.side)) return trade.exit_price >= std::fmax(close, trade.entry_price);
    return trade.exit_price <= std::fmin(close, trade.entry_price);
}

struct Closing {
    Trade trade;
    BarFill fill;
    std::uint64_t child = 0;
};
// What closed positions. Each child of a portfolio has its own, whatever the account holds of them together.
std::vector<Closing> closings_of(const RunReport& report) {
    std::vector<Closing> closings;
    const auto book = [&](Positions& positions, const BarFill& fill, std::uint64_t child = 0) {
        if (const std::optional<Trade> trade = positions.book(fill)) closings.push_back({*trade, fill, child});
    };
    if (report.attribution) {
        std::vector<Positions> of_children(report.attribution->names.size());
        for (const ChildFill& of : report.attribution->fills)
            book(of_children[of.child], {of.bar, of.fill}, of.child);
    } else {
        Positions positions(report.open_positions);
        for (const BarFill& fill : report.fills) book(positions, fill);
    }
    return closings;
}

Levels levels_of(const EndedRun& run) {
    Levels levels;
    for (const auto& [trade, fill, child] : closings_of(run.report)) {
        const OrderKind kind = fill.fill.kind;
        if (!is_protective(kind)) continue;
        Level& level = levels[{child, kind, trade.side}];
        level.symbol = fill.fill.symbol;
        ++level.closed;
        if (trade.bars_held() > 1) continue;
        ++level.at_once;
        level.at_open += is_at_open(run.bars, fill);
        level.wrong += was_wrong(trade, kind, close_before(run.bars, fill.bar, fill.fill.symbol));
    }
    return levels;
}

// Whether the spread of a leg had passed a level when it was opened.
bool had_passed(const SpreadLevel& level, const Closing& leg, std::span<const Snapshot> bars) {
    const bool is_left = leg.fill.fill.symbol == level.left, is_right = leg.fill.fill.symbol == level.right;
    if ((!is_left && !is_right) || (leg.trade.side == level.side) != is_left) return false;
    const auto close_of = [&](const Symbol& symbol) { return close_before(bars, leg.trade.entry_bar, symbol); };
    const double spread = close_of(level.left) - close_of(level.right);
    const bool lies_below = (level.use == RuleFacts::Use::stop) == (level.side == Side::buy);
    return lies_below ? spread <= level.value : spread >= level.value;
}

}  // namespace

// A level on the wrong side of the price closes each position at the open of the bar after. One that follows the price
// closely is there now and then, and closes others later.
Doubts passed_levels(const EndedRun& run) {
    constexpr std::size_t few = 3;
    if (run.bars.empty() || run.rules.has_odd_levels) return {};
    for (const auto& [of, level] : levels_of(run)) {
        const auto& [child, kind, side] = of;
        if (level.wrong < few || 20 * level.at_open < 19 * level.closed) continue;
        const bool is_below = belongs_below(kind, side);
        return {fill(
            "the {} of {} positions has closed {} of {} at once, as in {}: it belongs {} the price, such as "
            "`!mul {lhs: entry, rhs: {}}`",
            kind == OrderKind::stop ? "stop-loss" : "take-profit", side == Side::buy ? "long" : "short",
            level.at_once, level.closed, level.symbol->str(), is_below ? "below" : "above",
            is_below ? "0.95" : "1.05")};
    }
    return {};
}

// What is a score of the spread is taken for a value of it.
Doubts passed_spreads(const EndedRun& run) {
    constexpr std::size_t few = 10;
    if (run.rules.of_spreads.empty()) return {};
    const std::vector<Closing> legs = closings_of(run.report);
    const std::size_t at_once = std::ranges::count_if(legs, [&](const Closing& leg) {
        const auto passed = [&](const SpreadLevel& level) { return had_passed(level, leg, run.bars); };
        return leg.trade.bars_held() <= 1 && std::ranges::any_of(run.rules.of_spreads, passed);
    });
    if (legs.size() < few || 3 * at_once < 2 * legs.size()) return {};
    return {fill(
        "{} of {} legs were closed on the bar after they were opened, by a level that their spread had passed. Such "
        "levels are values of `close(left) - close(right)`, and no z-scores",
        at_once, legs.size())};
}

}  // namespace torvex
