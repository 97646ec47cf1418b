#include "strategies/rule_facts.h"

namespace torvex {

void each_rule(const Strategy& strategy, const TellRule& tell) {
    if (const auto* told = dynamic_cast<const ToldRules*>(&strategy)) told->each_rule(tell);
}

Readiness readiness_of(const Strategy& strategy) {
    Readiness slowest;
    each_rule(strategy, [&](const RuleFacts& rule) {
        slowest = Readiness::together({slowest, rule.readiness});
    });
    return slowest;
}

void describe(const TradeRules& rules, const Source& rule, RuleFacts& facts) {
    const auto is_it = [&](const std::optional<Source>& level) { return level && &*level == &rule; };
    if (&rule == &rules.sizing) facts.use = RuleFacts::Use::size;
    for (const Side side : kSides) {
        const SideRules& levels = rules.on(side);
        if (is_it(levels.stop)) facts.use = RuleFacts::Use::stop;
        if (is_it(levels.target)) facts.use = RuleFacts::Use::target;
        if (is_it(levels.stop) || is_it(levels.target)) facts.side = side;
    }
    if (facts.use == RuleFacts::Use::other) return;
    facts.value = rule.value();
    facts.level = facts.use == RuleFacts::Use::size ? nullptr : &rule;
    if (const auto* constant = dynamic_cast<const Value<Snapshot>*>(&*rule))
        facts.constant = *constant->value();
}

}  // namespace torvex
