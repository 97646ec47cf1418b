// The simulated account that backtests trade into: cash, signed positions, the last bar of each symbol and the
// orders that wait for the next.
//
// Market orders fill at the open of the symbol's next bar, stops, take-profits and limits inside the bar that
// reaches their level, and whatever is settled at once at the last close. Spread (not on limits) and slippage
// then move the price against the trader, and commission comes on top. The orders of one bar share its cash:
// those that bring some in come before those that spend it, whatever order the symbols arrive in.
#pragma once

#include "wallet/paper/desk.h"
#include "wallet/paper/holding_costs.h"
#include "wallet/wallet.h"

namespace torvex {

class PaperWallet final : public Wallet, public SteppedBars {
public:
    explicit PaperWallet(double funds);
    static Result<PaperWallet> create(double funds, PaperSettings settings);

    // --- the account ---
    double funds() const override { return desk_.funds_for(desk_.account.next_id); }
    Units position(const Symbol& symbol) const override { return {symbol, desk_.own(symbol)}; }
    Units awaited(const Symbol& symbol) const override;
    std::optional<double> price(const Symbol& symbol) const override;
    double equity() const override { return desk_.equity(); }
    std::vector<Units> positions() const override { return desk_.own_positions(); }
    Refusable adjust_funds(double delta) override;

    bool can_short() const override { return true; }
    std::optional<CarryCoverage> carry_coverage() const override { return holding_costs_.coverage(); }
    double slippage_cost() const override { return desk_.slippage_cost; }
    double deployment() const override { return settings().leverage; }
    std::optional<double> leverage(const Symbol&) const override { return settings().exposure_ceiling(); }
    std::optional<std::string> quote_ccy() const override { return settings().quote_ccy; }
    const PaperSettings& settings() const { return desk_.settings; }

    // --- bars: paper/bars.cpp ---
    void observe(const Symbol& symbol, const Atom& atom) override;
    std::vector<Fill> advance(std::span<const SymbolBar> bars) override;  // a symbol's last bar counts
    SteppedBars* stepped_bars() override { return this; }
    const HoldingCharges& open_bar(std::span<const SymbolBar> bars) override;
    Deal deal_at_open(const Symbol& symbol, double units) const override;
    std::vector<Fill> fill_orders(const SymbolTable<OwnersTarget>& targets) override;
    std::vector<Fill> finish_bar(std::span<GuardedHolding> holdings) override;
    void add_worth_after(const BarsAhead& bars, std::vector<double>& worth) override;

    // --- submissions: paper/submissions.cpp ---
    Submission set_position(const Units& target) override;
    Submission set(const Symbol& symbol, Side side, Size size) override;
    Refusable cancel_market(const Symbol& symbol) override;
    Submission set_stop(const Symbol& symbol, double trigger, Size size) override;
    Submission set_take_profit(const Symbol& symbol, double trigger, Size size) override;
    Submission set_limit(const Symbol& symbol, Side side, Size size, double limit) override;
    void guard_holdings(std::span<GuardedHolding> holdings) override;
    Refusable cancel_protective(const Symbol& symbol) override;
    Refusable cancel_limit(const Symbol& symbol) override;
    Refusable cancel(OrderId id) override;

    // --- at once, at the last closes: paper/settlement.cpp ---
    std::vector<Fill> settle_position(const Symbol& symbol, double target) override;
    std::vector<Fill> flatten() override;
    std::vector<Fill> settle_pending() override;

    // --- runs ---
    // Orders that were submitted before go on with the user's holdings, and reach neither the run's fills nor its
    // refusals.
    void begin_run(std::span<const Units> owned) override;
    void end_run() override { desk_.end_run(); }

    // --- costs and reports ---
    Refusable set_costs_for(const Symbol& symbol, TradingCosts costs) override;
    const SymbolTable<TradingCosts>& costs() const { return desk_.costs; }  // all others trade for free
    std::vector<Rejection> take_rejections() override;
    bool has_orders() const;  // that work, and may be refused by a bar
    const std::vector<Fill>& orders() const { return desk_.log.orders(); }
    std::optional<std::size_t> retention() const { return desk_.log.retention(); }
    void set_retention(std::optional<std::size_t> entries) { desk_.log.set_retention(entries); }

    // Back to the initial funds: nothing held, fed, working or logged. Settings and costs stay.
    void reset();

    // The account without its settings, costs and reports. A refused state changes nothing.
    Json snapshot_state() const override { return save(desk_.account); }
    Status restore_state(const Json& state) override;

private:
    Submission refuse_order(OrderId id, const Symbol& symbol, WalletError error);
    Submission protect(const Symbol& symbol, OrderKind kind, double trigger, Size size);
    void settle(const Symbol& symbol, OrderId id, double target, std::vector<Fill>& filled);
    void store(std::span<const SymbolBar> bars);
    bool can_pass(const BarsAhead& bars);  // as far as what is held costs nothing
    void fill_resting(const std::optional<std::span<GuardedHolding>>& holdings, std::vector<Fill>& filled);

    Desk desk_;
    HoldingCosts holding_costs_;
    std::vector<Fed> fed_;    // the bar being fed, each symbol once
    HoldingCharges charges_;  // of the last bar that came in steps

    // What is held while bars pass by that do nothing but move prices, with its candles from the first of them on. Since
    // a bar was fed none has.
    struct Passing {
        const Symbol* symbol;
        double units;
        const Candle* candles;
    };
    std::vector<Passing> passing_;
    const Snapshot* passing_from_ = nullptr;
};

}  // namespace torvex
