// The lists that a portfolio is made of. Each saves its items one by one, and loads them only into as many of
// the same.
#pragma once

#include "strategies/rule_facts.h"

namespace torvex {

struct PortfolioChild {
    std::string name;
    std::unique_ptr<Strategy> strategy;
    bool has_bar = false;  // in the current one

    PortfolioChild(std::string name, std::unique_ptr<Strategy> strategy)
        : name(std::move(name)), strategy(std::move(strategy)) {}
    PortfolioChild(const PortfolioChild& other) : PortfolioChild(other.name, other.strategy->copy()) {}
    PortfolioChild(PortfolioChild&&) = default;
    PortfolioChild& operator=(PortfolioChild&&) = default;
};

struct Children : std::vector<PortfolioChild> {
    void each_rule(const TellRule& tell) const;
    void keep_only_what_is_read();
    void join_run(RunCells& cells);
    void clear();
    Json save() const;
    Status load(const Json& saved);
};

// Weights that move with the bars.
struct MovingWeights : std::vector<Source> {
    void each_rule(const TellRule& tell) const;
    void join_run(RunCells& cells);
    void clear();
    Json save() const;
    Status load(const Json& saved);
};

}  // namespace torvex
