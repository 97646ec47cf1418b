// What every account offers to those who trade on it, on paper or at a venue.
//
// A submission answers at once and never fills inside the call. Its fills come later, from advance, the
// settling operations or poll_fills, and carry the id that the submission answered with. A refusal changes
// neither positions nor cash; it is answered where the caller can see it and is listed by take_rejections.
//
// A symbol has at most one queued market order, one stop, one take-profit and one resting limit. A new
// submission of the same kind replaces the earlier one.
//
// On each bar a run calls observe for every symbol, advance, take_rejections, lets the strategy submit, and
// calls take_rejections again. A run owns its wallet, which does no locking.
#pragma once

#include <functional>
#include <span>

#include "snapshot/bars_ahead.h"
#include "snapshot/saved_symbol.h"
#include "snapshot/symbol_bars.h"
#include "wallet/costs/deal.h"
#include "wallet/order.h"
#include "wallet/protective.h"
#include "wallet/rules.h"
#include "wallet/symbol_table.h"

namespace torvex {

using Submission = std::expected<OrderId, WalletError>;
using Refusable = std::expected<void, WalletError>;

// The bars on which a held symbol's carry model wanted a rate from the data, and those of them that had one.
struct CarryCoverage {
    std::uint64_t wanted = 0, seen = 0;
    bool operator==(const CarryCoverage&) const = default;
};

// What a bar has charged for each unit that was held long or short, and for borrowed cash. Negative where it has paid.
struct HoldingCharges {
    struct Rate {
        Symbol symbol;
        double per_long, per_short;

        double of(double units) const { return units < 0.0 ? -units * per_short : units * per_long; }
    };
    std::vector<Rate> rates;
    double interest = 0.0;
};

// A part of a position that has several owners, with the prices at which it is to be closed.
struct GuardedHolding {
    Symbol symbol{""};
    std::uint64_t owner = 0;
    double units = 0.0;  // signed
    ExitLevels levels{};
    std::optional<OrderId> order{};  // by which the account closes it

    static constexpr const char* name = "struct GuardedHolding";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &GuardedHolding::symbol), state("owner", &GuardedHolding::owner),
                          state("units", &GuardedHolding::units), added("order", &GuardedHolding::order)};
    }
};

// What the order of several owners for a symbol comes to at an open.
struct OwnersTarget {
    double units;                  // signed
    std::optional<OrderId> order;  // absent where there was nothing to order before
};

// A bar in steps, for a run whose positions have several owners. Between them it shares out what the account has told,
// works out what the owners' orders come to at the open, and finds out which parts are guarded by then.
class SteppedBars {
public:
    // Charges for what was held.
    virtual const HoldingCharges& open_bar(std::span<const SymbolBar> bars) = 0;
    // What a market order for so many signed units comes to then.
    virtual Deal deal_at_open(const Symbol& symbol, double units) const = 0;
    // Fills the market orders. The targets take the place of their own sizes.
    virtual std::vector<Fill> fill_orders(const SymbolTable<OwnersTarget>& targets) = 0;
    // Fills all that rests, beginning with the parts. They take the place of the run's own stops and take-profits.
    virtual std::vector<Fill> finish_bar(std::span<GuardedHolding> parts) = 0;

protected:
    ~SteppedBars() = default;
};

// Where a run's market orders lie until they reach a venue. What did not get through is sent again, as long as it is wanted.
class Outbox {
public:
    // What a strategy asks for on one bar lies between these two, and goes out at the end: first what makes room for the rest.
    struct Gathering {
        // For which symbols all of it is about to be replaced by settle_position or flatten, and must not go out.
        std::function<bool(const Symbol&)> is_settled_next{};
        bool is_fitted = false;  // to what its owners can carry
    };
    virtual void gather_orders(Gathering) = 0;
    virtual void send_orders() = 0;
    virtual bool is_waiting(OrderId order) const = 0;

    // The run only takes bars in from here on, and nothing that its strategy asks for goes out. Where there is something to leave,
    // its strategy is asked all the same: the next run that trades leaves it.
    virtual void only_watch() = 0;
    virtual bool only_watches() const = 0;
    virtual bool has_to_leave() const = 0;

protected:
    ~Outbox() = default;
};

class Wallet {
public:
    virtual ~Wallet() = default;

    // --- the account ---
    virtual double funds() const = 0;  // cash in the quote currency
    virtual Units position(const Symbol& symbol) const = 0;
    // What that will be once a market order has filled that still waits, for a bar of the symbol or to reach its venue. Until
    // then who has ordered it can take it back.
    virtual Units awaited(const Symbol& symbol) const { return position(symbol); }
    virtual std::optional<double> price(const Symbol& symbol) const = 0;  // the last close that was fed
    virtual double equity() const = 0;  // cash and every position at its price

    // --- bars ---
    // Feeds one bar of one symbol or of several, and gives every fill of that bar in the order of execution. An
    // account pays interest for each call, so symbols that quote together belong in one.
    std::vector<Fill> update(const Symbol& symbol, const Candle& bar);
    virtual std::vector<Fill> advance(std::span<const SymbolBar> bars) = 0;
    // The same in steps. An account whose orders rest elsewhere can't wait between them.
    virtual SteppedBars* stepped_bars() { return nullptr; }

    // Adds what the account will be worth after each of the bars that come next, up to the first that may do more than move
    // its prices: fill an order, charge for what is held, or leave nothing. The next to ask about, or to feed, is the one
    // behind those.
    virtual void add_worth_after(const BarsAhead& /*bars*/, std::vector<double>& /*worth*/) {}

    // --- market orders ---
    virtual Submission set_position(const Units& target) = 0;
    // Targets the position side x size; an order for the other side turns the position round.
    virtual Submission set(const Symbol& symbol, Side side, Size size) = 0;
    Submission close(const Symbol& symbol) { return set_position({symbol, 0.0}); }
    virtual Refusable cancel_market(const Symbol& /*symbol*/) { return {}; }  // one that still waits

    // --- at once, at the last prices ---
    virtual std::vector<Fill> settle_position(const Symbol& symbol, double target) = 0;
    virtual std::vector<Fill> flatten() = 0;  // closes every position and drops every working order
    virtual std::vector<Fill> settle_pending() { return {}; }

    // --- resting orders ---
    // A leg only takes units off the position. Submit it again to trail.
    virtual Submission set_stop(const Symbol& symbol, double trigger, Size size) = 0;
    virtual Submission set_take_profit(const Symbol& symbol, double trigger, Size size) = 0;
    virtual Refusable cancel_protective(const Symbol& symbol) = 0;
    virtual Submission set_limit(const Symbol& symbol, Side side, Size size, double limit) = 0;
    virtual Refusable cancel_limit(const Symbol& symbol) = 0;

    // In place of stops and take-profits, where the positions of a run have several owners: all parts of each symbol that
    // one of them guards, or did until now, as they will be once the orders have filled. Those that wait for one come last.
    // A real account has orders for each part, and names them. On paper one of each kind rests, for what the price reaches
    // first: it is left to the user at the end of the run.
    virtual void guard_holdings(std::span<GuardedHolding> /*parts*/) {}

    virtual Refusable adjust_funds(double delta);

    // --- runs ---
    // From the first of these to the second the account speaks of a run's part alone: of what the run's own orders
    // have filled, and of what it owned before. The rest is the user's, whatever it is. It counts in no position,
    // equity or target, and no order of the run trades it. What the account can carry is still tested as a whole.
    //
    // A run that goes on names what its strategy holds. Where the account's state was saved during a run and
    // restored, that run is still on, with all that it owned.
    virtual void begin_run(std::span<const Units> /*owned*/) {}
    virtual void end_run() {}

    virtual Outbox* outbox() { return nullptr; }  // of an account whose orders go elsewhere

    // The account without its settings, costs and reports. A refused state changes nothing.
    virtual Json snapshot_state() const { return {}; }
    virtual Status restore_state(const Json& /*state*/) { return {}; }

    // --- what the account is like ---
    virtual std::vector<Units> positions() const = 0;
    virtual bool can_short() const = 0;
    virtual std::optional<CarryCoverage> carry_coverage() const { return {}; }  // absent: no carry is modelled
    virtual double slippage_cost() const { return 0.0; }  // what spread and slippage took off all fills so far
    virtual double deployment() const { return 1.0; }     // multiplies shares of the account
    virtual std::optional<double> leverage(const Symbol& symbol) const = 0;  // the gross exposure allowed
    // Up to which an order of this size may go.
    virtual Ceiling ceiling(const Symbol& symbol, const Size&) const {
        return {leverage(symbol).value_or(1.0)};
    }
    virtual std::optional<std::string> quote_ccy() const = 0;             // absent: not said
    virtual std::vector<std::string> data_sources() const { return {}; }  // empty: not said

    // Reads what a symbol's bar holds beside its prices. Comes before the bar is fed.
    virtual void observe(const Symbol&, const Atom&) {}
    virtual Refusable set_costs_for(const Symbol& symbol, TradingCosts costs);

    virtual std::vector<Rejection> take_rejections() = 0;  // those since the last call
    virtual std::vector<Fill> poll_fills() { return {}; }  // fills that no advance reported
    virtual Refusable cancel(OrderId id) = 0;              // an unknown id is no error

protected:
    Wallet() = default;
    Wallet(const Wallet&) = default;
    Wallet& operator=(const Wallet&) = default;
};

}  // namespace torvex
