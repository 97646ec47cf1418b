#include "evaluation/rule_doubts.h"

#include "base/text.h"
#include "strategies/rule_facts.h"

namespace torvex {
namespace {

using Use = RuleFacts::Use;

// What a real account may carry where its venue hasn't told.
constexpr double kLikelyLeverage = 10.0;

struct Prices {
    double lowest = std::numeric_limits<double>::infinity(), highest = 0.0;
};
Prices prices_of(const Symbol& symbol, std::span<const Snapshot> bars) {
    Prices prices;
    for (const Snapshot& bar : bars) {
        const Candle* candle = bar.bar_of(symbol);
        if (!candle || !candle->has_price()) continue;
        prices.lowest = std::fmin(prices.lowest, candle->low);
        prices.highest = std::fmax(prices.highest, candle->high);
    }
    return prices;
}

// A stop of a long lies below the prices, and so does the take-profit of a short.
const char* fault_of(const RuleFacts& rule, const Prices& prices) {
    const bool lies_below = (rule.use == Use::stop) == (rule.side == Side::buy);
    const double level = *rule.constant;
    const bool is_passed = lies_below ? level > 2.0 * prices.highest : level < prices.lowest / 2.0;
    if (is_passed) return "which every price has passed: it closes them at once";
    const bool is_far = lies_below && level != 0.0 && level < prices.lowest / 10.0;  // 0 is none
    return is_far ? "which no price comes near" : nullptr;
}

// What a level is for a position that opens at the price of a bar.
MaybeReal level_from(const RuleFacts& rule, const Snapshot& bar, double price) {
    RunCells cells;
    Joint<Position> position = *rule.position;
    Chain<Snapshot, double> level = *rule.level;
    position.join_run(cells);
    level.join_run(cells);
    *position = {.size = toward(rule.side, 1.0), .entry = price, .peak = price, .trough = price};
    return level->update(bar);
}

}  // namespace

Doubts odd_sizes(const BegunRun& run) {
    Doubts doubts;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (!doubts.empty() || rule.use != Use::size || !rule.constant) return;
        const double size = *rule.constant;
        const double most =
            run.account.leverage(rule.symbol ? *rule.symbol : Symbol("")).value_or(kLikelyLeverage);
        if (size < 0.0) {
            doubts.push_back(fill(
                "a size of {} counts as {}: whether to buy or to sell short is said by the side", size, -size));
        } else if (size * run.account.deployment() > 1.01 * most) {
            doubts.push_back(fill(
                "a size of {} is {} times the account, more than it can carry: it is a fraction, and {} % is {}",
                size, size * run.account.deployment(), size, size / 100.0));
        }
    });
    return doubts;
}

Doubts odd_levels(const BegunRun& run) {
    Doubts doubts;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        const bool is_level = rule.use == Use::stop || rule.use == Use::target;
        if (!doubts.empty() || !is_level || !rule.constant || !rule.symbol) return;
        const char* fault = fault_of(rule, prices_of(*rule.symbol, run.market.bars()));
        if (!fault) return;
        doubts.push_back(
            fill("the {} of {} positions in {} is {}, {}. It is a price, such as `!mul {lhs: entry, rhs: {}}`",
                 rule.use == Use::stop ? "stop-loss" : "take-profit", rule.side == Side::buy ? "long" : "short",
                 rule.symbol->str(), *rule.constant, fault,
                 (rule.use == Use::stop) == (rule.side == Side::buy) ? "0.95" : "1.05"));
    });
    return doubts;
}

// 5 % of the entry are taken for 5 % below it.
Doubts far_stops(const BegunRun& run) {
    Doubts doubts;
    if (run.market.bars().empty()) return doubts;
    const Snapshot& bar = run.market.bars().front();
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        const bool may_be_far = rule.use == Use::stop && rule.side == Side::buy && !rule.constant;
        if (!doubts.empty() || !may_be_far || !rule.symbol || !rule.position) return;
        const Candle* candle = bar.bar_of(*rule.symbol);
        if (!candle || !candle->has_price()) return;
        const double left = level_from(rule, bar, candle->close).value_or(0.0) / candle->close;  // 0 is none
        if (!(0.0 < left && left < 0.5)) return;
        doubts.push_back(fill(
            "the stop-loss of long positions in {} lies at {} % of the price, where {} % are lost. One that is "
            "{} % below the entry is `!mul {lhs: entry, rhs: {}}`",
            rule.symbol->str(), std::round(100.0 * left), std::round(100.0 - 100.0 * left),
            std::round(100.0 * left), std::round(100.0 - 100.0 * left) / 100.0));
    });
    return doubts;
}

// The spread lies between what the left symbol costs and what the right one does, below zero.
Doubts vain_spreads(const BegunRun& run) {
    Doubts doubts;
    each_rule(run.strategy, [&](const RuleFacts& rule) {
        if (!doubts.empty() || !rule.constant || !rule.left || rule.use == Use::size) return;
        const double most = prices_of(*rule.left, run.market.bars()).highest,
                     least = -prices_of(*rule.right, run.market.bars()).highest;
        const bool is_known = least < 0.0 && 0.0 < most;
        if (!is_known || (least < *rule.constant && *rule.constant < most)) return;
        doubts.push_back(fill(
            "the {} of {} spreads is {}, and `close({}) - close({})` lies between {} and {}: it is a value of that, "
            "and no price",
            rule.use == Use::stop ? "stop-loss" : "take-profit", rule.side == Side::buy ? "long" : "short",
            *rule.constant, rule.left->str(), rule.right->str(), least, most));
    });
    return doubts;
}

const char* const kComparesInVain =
    "an indicator is compared with a number that it never reaches: `stochastic`, `stoch_rsi` and `percentile_rank` go "
    "from 0 to 1, `rsi` and `mfi` from 0 to 100, and `williams_r` from -100 to 0";

Doubts vain_comparisons(const BegunRun& run) {
    bool is_any = false;
    each_rule(run.strategy, [&](const RuleFacts& rule) { is_any |= rule.shape.compares_in_vain; });
    return is_any ? Doubts{kComparesInVain} : Doubts();
}

}  // namespace torvex
