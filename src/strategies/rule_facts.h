// What the rules of a strategy are, for who judges them before it trades.
#pragma once

#include "backtest/strategy.h"
#include "strategies/position.h"
#include "strategies/trade_rules.h"

namespace torvex {

class Basket;

struct RuleFacts {
    enum class Use : std::uint8_t { other, size, stop, target };

    const Shape& shape;
    Readiness readiness;
    const Symbol* symbol = nullptr;  // whose rule it is; null where it is for several
    Use use = Use::other;
    Side side = Side::buy;             // that a level closes
    std::optional<double> constant{};  // of a size or a level: the value that no bar changes
    MaybeReal value{};                 // of a size or a level, on the last bar
    const Source* level = nullptr;
    const Joint<Position>* position = nullptr;       // that it closes
    const Symbol *left = nullptr, *right = nullptr;  // of a pair, whose spread it is about
    const Basket* basket = nullptr;                  // whose gate it is
    const std::string* child = nullptr;              // for which all of a portfolio wait
};
using TellRule = std::function<void(const RuleFacts& rule)>;

class ToldRules {
public:
    virtual void each_rule(const TellRule& tell) const = 0;  // as far as their symbols were met

protected:
    ~ToldRules() = default;
};
void each_rule(const Strategy& strategy, const TellRule& tell);

// That of the slowest rule.
Readiness readiness_of(const Strategy& strategy);

// Which of the rules a source is.
void describe(const TradeRules& rules, const Source& rule, RuleFacts& facts);

// Tells of each chain among the fields of some rules.
void tell_rules(const auto& rules, const Symbol* symbol, const TellRule& tell) {
    const Joint<Position>* position = nullptr;
    (void)each_field<std::remove_cvref_t<decltype(rules)>>([&](const auto& field) -> Status {
        if constexpr (requires { position = &(rules.*field.member); }) position = &(rules.*field.member);
        return {};
    });
    each_chain(rules, [&](const auto& chain) {
        RuleFacts facts{
            .shape = chain->shape(), .readiness = chain->readiness(), .symbol = symbol, .position = position};
        if constexpr (requires { describe(rules, chain, facts); }) describe(rules, chain, facts);
        tell(facts);
    });
}

}  // namespace torvex
