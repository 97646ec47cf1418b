// Several strategies on one account. Each trades a share of the capital as if that were an account of its own
// (clearing.h). On the bars of a gate the capital goes back to the weights; between them each child keeps what
// it earns.
#pragma once

#include "portfolio/children.h"
#include "portfolio/clearing.h"
#include "strategies/book.h"
#include "strategies/patience.h"
#include "strategies/strategy_of.h"

namespace torvex {

class Portfolio final : public StrategyOf<Portfolio>, public PositionOwners {
public:
    struct Setup {
        std::vector<double> weights{};   // none: all children have the same
        MovingWeights moving_weights{};  // count instead of the others while one of them is above 0
        Signal rebalance = constant_signal(false);
        ScaleDown scale_down = proportional;
    };

    // The book is told what the portfolio is worth. The moving weights may read it.
    Portfolio(Joint<Book> book, Children children, Setup setup);

    bool update(const BarsAhead& bars) override;
    bool is_bar_of_rules() const override { return has_gate_bar_; }
    void trade(Wallet& account) override;
    bool is_ready() const override;
    std::size_t quiet_bars() const override;
    bool guards() const override { return true; }  // its children, against the ruin of one
    bool pass_guarded(const BarsAhead& quiet, Wallet& account, std::vector<double>& worth) override;
    bool trades(const Symbol& symbol) const override;
    void on_fill(const Fill& fill) override;
    void on_reject(const Rejection& rejection) override;
    void stay(const Symbol& symbol) override {
        for (PortfolioChild& child : children_) child.strategy->stay(symbol);
    }
    std::vector<Units> owned_positions() const override;
    void reset() override;
    Shape shape() const override;

    PositionOwners* owners() override { return this; }
    void on_charges(const HoldingCharges& charges) override { clearing_.on_charges(charges); }
    const SymbolTable<OwnersTarget>& targets_at_open(const BarsAhead& bars, Wallet& account) override;
    std::span<GuardedHolding> guarded_holdings() override { return clearing_.guard(); }
    std::vector<Rejection> take_rejections() override { return std::exchange(rejections_, {}); }
    Attribution take_attribution() override;
    void begin_closeout() override { clearing_.is_closing = true; }
    void close_out(bool was_flattened) override;

    static constexpr std::string_view kind = "portfolio";
    static constexpr auto fields() {
        // Of another document's state the children tell best what differs.
        return std::tuple{bare_part("children", &Portfolio::children_),
                          part_as_built("inner", &Portfolio::clearing_),
                          part_as_built("agg_book", &Portfolio::book_),
                          bare_part("bars_seen", &Portfolio::patience_),
                          part_as_built("has_begun", &Portfolio::has_begun_),
                          part_as_built("rebalance", &Portfolio::rebalance_),
                          bare_part("share_indicators", &Portfolio::moving_weights_)};
    }

private:
    struct BarCount : Patience {
        Status load(const Json& saved);
    };

    bool keeps_capital(std::size_t row) const;
    std::vector<double> weights() const;
    void close_ruined(Wallet& account);
    void rebalance(const Wallet& account, bool is_due);
    void move_capital();
    void deliver(const std::vector<FillShare>& orders, bool crossed);
    void deliver_rejections();

    Children children_;
    std::vector<double> weights_;
    Clearing clearing_;
    MovingWeights moving_weights_;
    Signal rebalance_;
    bool has_gate_bar_ = true;    // one that counts for the rules of a child, or for the gate and the weights
    bool is_any_ruined_ = false;  // at the end of the current one
    ScaleDown scale_down_;
    BarCount patience_;
    std::optional<bool>
        has_begun_;  // to trade: all children begin together, and then each that is ready goes on
    Attribution attribution_;
    std::vector<double> moved_;          // to each child since the last report, as far as this one tells
    std::vector<Rejection> rejections_;  // of the children, for the report
};

}  // namespace torvex
