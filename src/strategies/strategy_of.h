// What all strategies do alike with the fields that they list: their chains, positions and book.
#pragma once

#include "backtest/strategy.h"
#include "strategies/book.h"
#include "strategies/rule_facts.h"

namespace torvex {

// A rebalance that was asked for from outside, for the next trade.
class ForcedRebalance {
public:
    void set(const std::vector<Symbol>* held_out) {
        held_out_ = held_out ? std::optional(*held_out) : std::nullopt;
    }
    bool is_set() const { return held_out_.has_value(); }
    bool covers(const Symbol& symbol) const {
        return held_out_ && std::ranges::find(*held_out_, symbol) == held_out_->end();
    }

private:
    std::optional<std::vector<Symbol>> held_out_;
};

// The strategy names itself in messages: static constexpr std::string_view kind = "pairs".
template <class Self>
class StrategyOf : public Strategy, public ToldRules {
public:
    void force_rebalance(const std::vector<Symbol>* held_out) final { forced_.set(held_out); }
    void set_capital(double equity) final { book_->set_capital(equity); }
    std::vector<Units> owned_positions() const override { return book_->owned_positions(); }

    void each_rule(const TellRule& tell) const override {
        const Self& self = static_cast<const Self&>(*this);
        const Symbol* symbol = nullptr;
        if constexpr (requires { self.symbol(); }) symbol = &self.symbol();
        tell_rules(self, symbol, tell);
        (void)each_field<Self>([&](const auto& field) -> Status {
            const auto& part = self.*field.member;
            if constexpr (requires { part.each_rule(tell); }) part.each_rule(tell);
            return {};
        });
    }

    void keep_only_what_is_read() final {
        (void)each_field<Self>([&](const auto& field) -> Status {
            auto& part = self().*field.member;
            if constexpr (requires { part.keep_only_what_is_read(); }) part.keep_only_what_is_read();
            return {};
        });
    }

    void reset() override {
        clear_fields(self());
        forced_ = {};
    }
    Json save_state() const override { return save(static_cast<const Self&>(*this)); }
    Status load_state(const Json& saved) override {
        Status status = expect_state_object(saved);
        return status ? load_parts(saved, self()) : within(fill("{}: ", Self::kind), std::move(status));
    }
    std::unique_ptr<Strategy> copy() const override {
        return std::make_unique<Self>(static_cast<const Self&>(*this));
    }
    void join_run(RunCells& cells) override { join_fields(self(), cells); }
    Shape shape() const override {
        const Self& self = static_cast<const Self&>(*this);
        std::vector<Shape> shapes;
        each_chain(self, [&](const auto& chain) { shapes.push_back(chain->shape()); });
        Shape shape = Shape::over(shapes);
        if constexpr (requires { self.traded(); }) shape.series |= self.traded();
        return shape;
    }

protected:
    explicit StrategyOf(Joint<Book> book) : book_(std::move(book)) {}

    Joint<Book> book_;
    ForcedRebalance forced_;

private:
    Self& self() { return static_cast<Self&>(*this); }
};

}  // namespace torvex
