#include "shapes.h"

#include "dice.h"
#include "indicators/pair_spread.h"
#include "indicators/sizing.h"
#include "strategies/basket.h"
#include "strategies/multi_asset.h"
#include "strategies/pairs.h"
#include "strategies/presets.h"
#include "strategies/sizing.h"
#include "strategies/trailing.h"

namespace torvex {
namespace {

Source times(Source left, double right) { return over(make::mul(), std::move(left), constant_source(right)); }

// Long above an average and short below it, with stops that trail and targets from the entry.
SingleAssetRules trend(const Scope& scope, std::uint64_t period, double size) {
    const Source close = close_of(scope.symbol), average = over(make::ema(period), close);
    SingleAssetRules rules;
    rules.longs().enter = over(make::crosses_above({}), close, average);
    rules.shorts().enter = over(make::crosses_below({}), close, average);
    rules.longs().exit = over(make::lt({}), over(make::rsi(5), close), constant_source(30));
    rules.longs().stop = times(peak_of(scope.position), 0.96);
    rules.longs().target = times(entry_of(scope.position), 1.1);
    rules.shorts().stop = times(trough_of(scope.position), 1.04);
    rules.sizing =
        over(make::mul(), *drawdown_throttle(scope.book, 0.9),
             over(make::min(), *vol_target(series_of(scope.symbol), size, 10, 252), constant_source(size)));
    return rules;
}

// Notes the position of each symbol that a strategy asks rules for.
auto noting(const Shaped& shaped, auto make_rules) {
    return [positions = shaped.positions, make_rules](const Scope& scope) {
        positions->insert_or_assign(scope.symbol, scope.position);
        return make_rules(scope);
    };
}
Shaped opened(double equity) {
    return {nullptr, Joint(Book(equity)), std::make_shared<std::map<Symbol, Joint<Position>>>()};
}

Shaped single(double equity) {
    Shaped shaped = opened(equity);
    const Scope scope{btc, shaped.book};
    SingleAssetRules rules = noting(shaped, [](const Scope& scope) { return trend(scope, 5, 0.9); })(scope);
    rules.rebalance = over<Snapshot>(make::every(7));
    // Where holding the symbol does badly, the size is halved.
    const auto fall = *max_drawdown_of(ShadowRun(buy_and_hold(btc), btc), 20);
    rules.sizing = over(make::mul(), rules.sizing,
                        over(make::if_else(), over(make::gt({}), fall, constant_source(0.1)),
                             constant_source(0.5), constant_source(1)));
    shaped.strategy = std::make_unique<SingleAsset>(btc, std::move(rules), scope.book, scope.position);
    return shaped;
}

Shaped pairs(double equity) {
    Shaped shaped = opened(equity);
    const Scope left{btc, shaped.book}, right{eth, shaped.book};
    *shaped.positions = {{btc, left.position}, {eth, right.position}};
    const Source ratio = over(make::div(), close_of(btc), close_of(eth)), score = over(make::zscore(20), ratio);
    TradeRules rules;
    rules.longs().enter = over(make::lt({}), score, constant_source(-1));
    rules.longs().exit = over(make::gt({}), score, constant_source(0));
    rules.shorts().enter = over(make::gt({}), score, constant_source(1));
    rules.shorts().exit = over(make::lt({}), score, constant_source(0));
    rules.longs().stop = times(entry_of(left.position), 0.2);
    rules.sizing = *equity_vol_target(shaped.book, 0.3, 10, 252, 0.8);
    shaped.strategy = std::make_unique<Pairs>(left, right, pair_spread(left.symbol, right.symbol),
                                              std::move(rules), over<Snapshot>(make::every(9)));
    return shaped;
}

Shaped basket(double equity) {
    Shaped shaped = opened(equity);
    const auto rules_of = [](const Scope& scope) {
        const Source close = close_of(scope.symbol);
        BasketRules rules;
        rules.score = over(make::roc(5), close);
        rules.sizing =
            over(make::min(), *vol_target(series_of(scope.symbol), 0.1, 10, 252), constant_source(0.25));
        if (scope.symbol != btc) return rules;  // what is guarded gives orders on every bar
        rules.longs().stop = times(entry_of(scope.position), 0.95);
        rules.shorts().target = times(entry_of(scope.position), 0.9);
        return rules;
    };
    shaped.strategy = std::make_unique<Basket>(
        shaped.book, Basket::Setup{.rules = noting(shaped, rules_of),
                                   .selection = Selection::top_bottom(2, 2, Selection::everything()),
                                   .rebalance = over<Snapshot>(make::every(3))});
    return shaped;
}

Shaped multi(double equity) {
    Shaped shaped = opened(equity);
    const auto rules_of = [](const Scope& scope) { return TradeRules(trend(scope, 8, 0.2)); };
    shaped.strategy = std::make_unique<MultiAsset>(shaped.book, noting(shaped, rules_of),
                                                   Universe::any_of({btc, eth, sol, Symbol("ADA")}),
                                                   over<Snapshot>(make::every(11)));
    return shaped;
}

}  // namespace

const std::vector<ShapeRow> shapes{
    {"single", single}, {"pairs", pairs}, {"basket", basket, 3}, {"multi", multi}};

std::vector<Snapshot> market(std::uint64_t seed, std::size_t count, double gap) {
    Dice dice(seed);
    std::vector<std::pair<Symbol, double>> prices{
        {btc, 100}, {eth, 50}, {sol, 20}, {Symbol("ADA"), 1}, {Symbol("XRP"), 2}};
    std::vector<Snapshot> bars(count);
    for (Snapshot& snapshot : bars) {
        for (auto& [symbol, price] : prices) {
            const double open = price * dice.real(1 - gap, 1 + gap), close = open * dice.real(0.96, 1.0415);
            price = close;
            if (dice.chance(0.05)) continue;
            snapshot.push(symbol, {},
                          {bar(open, std::max(open, close) * dice.real(1, 1.02),
                               std::min(open, close) * dice.real(0.98, 1), close),
                           {},
                           {}});
        }
        dice.shuffle(prices);
    }
    return bars;
}

}  // namespace torvex
