// A real account. Every submission asks its venue, and waits until the order's fate is known; those of a run's strategy go out
// together, at the end of its bar. Reads answer from what was read last. What an order has traded is told by the next advance
// or poll_fills, as on paper: market orders once they are over, in one piece, and resting ones as they trade.
//
// Orders rest at the venue for the stops and take-profits that are asked for. They are made to fit the position whenever it is
// known to have changed.
//
// Nothing is ordered on a bar on which the account could not be read. What a run has asked for then, or in an order that
// surely never arrived, is ordered anew: its strategy may not say so twice.
//
// The words of this room:
//   wish     a position that was asked for, until its order is known to have reached the venue; due once that goes out
//   claim    what a wish comes to, from what is held to what is asked for, in units
//   purse    the money that the claims of one bar share
//   guard    a stop or a take-profit, as it was asked for
//   leg      the order that rests at the venue for it
//   trader   whoever trades on the account: its user, or the run that is on
//   holding  what a trader holds for somebody who has guards of his own; what a run held at its end is left with the user
//   flow     on which orders go out, and all that becomes of them comes back
//   told     what of an order's trades has become fills
#pragma once

#include "live/fills.h"
#include "live/market_orders.h"
#include "live/venue/look.h"

namespace torvex {

class LiveWallet : public Wallet, public Outbox {
public:
    explicit LiveWallet(std::unique_ptr<VenueBackend> venue);

    // --- the account ---
    double funds() const override;
    Units position(const Symbol& symbol) const override;
    Units awaited(const Symbol& symbol) const override;
    std::optional<double> price(const Symbol& symbol) const override;
    double equity() const override;
    std::vector<Units> positions() const override;  // in the order of the symbols' texts
    std::optional<double> leverage(const Symbol& symbol) const override;
    Ceiling ceiling(const Symbol& symbol, const Size& size) const override;

    bool can_short() const override { return !traits_.is_spot; }
    std::optional<std::string> quote_ccy() const override { return traits_.quote_ccy; }
    std::vector<std::string> data_sources() const override { return {traits_.data_source}; }

    Answer<void> refresh_account() { return refresh(*flow_); }
    std::vector<std::string> look_at(const Symbol& symbol) { return torvex::look_at(venue(), symbol); }
    const std::vector<std::string>& errors() const { return flow_->log.errors(); }

    // --- bars ---
    std::vector<Fill> advance(std::span<const SymbolBar> bars) override;
    std::vector<Fill> poll_fills() override;

    // --- market orders ---
    Submission set_position(const Units& target) override;
    Submission set(const Symbol& symbol, Side side, Size size) override;
    Refusable cancel_market(const Symbol& symbol) override;
    std::vector<Fill> settle_position(const Symbol& symbol, double target) override;
    std::vector<Fill> settle_pending() override { return poll_fills(); }
    std::vector<Fill> flatten() override;

    // --- resting orders: guards.cpp, limits.cpp ---
    Submission set_stop(const Symbol& symbol, double trigger, Size size) override;
    Submission set_take_profit(const Symbol& symbol, double trigger, Size size) override;
    void guard_holdings(std::span<GuardedHolding> children) override;
    Refusable cancel_protective(const Symbol& symbol) override;
    Submission set_limit(const Symbol& symbol, Side side, Size size, double limit) override;
    Refusable cancel_limit(const Symbol& symbol) override;
    Refusable cancel(OrderId id) override;
    std::vector<Rejection> take_rejections() override { return flow_->log.take_rejections(); }

    // --- runs ---
    void begin_run(std::span<const Units> owned) override;
    void end_run() override;
    Outbox* outbox() override { return this; }
    void gather_orders(Gathering gathering) override { wishes_.begin_gathering(std::move(gathering)); }
    void send_orders() override;
    bool is_waiting(OrderId order) const override { return wishes_.has(order); }
    void only_watch() override { wishes_.set_watching(state().run.has_value()); }
    bool only_watches() const override { return wishes_.is_watching(); }
    // Whoever holds nothing and waits for nothing has nothing to leave. Children can hold against each other.
    bool has_to_leave() const override {
        return wishes_.is_watching() &&
               (!positions().empty() || !wishes_.is_empty() || !state().run->holdings.empty());
    }

    // What the account tracks. The state of another kind of account is none, and ignored.
    Json snapshot_state() const override;
    Status restore_state(const Json& state) override;

protected:
    VenueBackend& venue() const { return flow_->venue(); }
    void take_leverage(const Symbol& symbol, std::optional<double> leverage) {
        flow_->take_leverage(symbol, leverage);
    }

private:
    LiveState& state() const { return flow_->state; }
    MarketOrders market_orders() { return {*flow_, wishes_, *this}; }

    double units_of(const Size& size, const Symbol& symbol, double price) const;
    Answer<InstrumentGrid> prepare(const Symbol& symbol);  // what a resting order needs
    Submission set_guard(const Symbol& symbol, OrderKind kind, double trigger, Size size);

    VenueTraits traits_;
    std::shared_ptr<OrderFlow> flow_;  // an account is one, however often the wallet is copied
    Wishes wishes_{flow_};
};

}  // namespace torvex
