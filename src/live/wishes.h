// The positions that an account is asked for, from then until their orders are known to have reached the venue. What a
// strategy asks for on one bar lies here until all of it is said, and then goes out together.
#pragma once

#include "live/order_flow.h"
#include "wallet/wallet.h"

namespace torvex {

class Wishes {
public:
    explicit Wishes(std::shared_ptr<OrderFlow> flow) : flow_(std::move(flow)) {}

    // --- when they go out ---
    void begin_gathering(Outbox::Gathering gathering) { gathering_ = std::move(gathering); }
    void end_gathering() { gathering_.reset(); }
    const std::optional<Outbox::Gathering>& gathering() const { return gathering_; }
    // Whether the end of the run is about to replace whatever is asked for.
    bool is_settled_next(const Symbol& symbol) const {
        return gathering_ && gathering_->is_settled_next && gathering_->is_settled_next(symbol);
    }
    // Whether an order for the symbol is about to go out, after which its guards are placed.
    bool is_held_back(const Symbol& symbol) const {
        return is_settled_next(symbol) || (gathering_ && table().find(symbol));
    }

    // A run that only takes bars in. What its strategy asks for then is refused, so that it asks again for what it would have
    // left.
    void set_watching(bool is_watching) { is_watching_ = is_watching; }
    bool is_watching() const { return is_watching_; }
    bool is_refused() const { return gathering_ && is_watching_; }

    // --- until they are carried out ---
    bool is_empty() const { return table().empty(); }
    Submission gather(const Symbol& symbol, Wish wish);  // until send_orders
    void keep(const Symbol& symbol, Wish wish, bool is_sent);
    bool only_shrinks(const Symbol& symbol, const Wish& wish) const;  // what is held
    void cancel(const Symbol& symbol);                                // and says so to who waits for an answer
    // Has the guards that there are by now go with the order that is wished, if one is.
    bool end_guards(const Symbol& symbol);
    void drop(const Symbol& symbol) { table().erase(symbol); }
    void drop(OrderId id);
    void drop_all() { table().clear(); }
    void turn_down_all() const;  // though a run that goes on would carry them out
    bool has(OrderId id) const;
    const Wish* find(const Symbol& symbol) const { return table().find(symbol); }
    std::vector<Symbol> symbols() const;  // of which something is wished
    // Whether what never arrived is ordered anew, once the account can be read.
    bool orders_anew(const LiveOrder& order) const;
    // Those whose orders are to go out now, anew or for the first time.
    SymbolTable<Wish> take_due(bool has_spoken);

    // --- the targets of the orders since the last bar ---
    void set_target(const Symbol& symbol, double target) { targets_[symbol] = target; }
    void forget_targets() { targets_.clear(); }
    bool is_exceeded(const Symbol& symbol) const;  // because an order has failed, or not traded to its end

private:
    SymbolTable<Wish>& table() const { return flow_->state.wishes.by_symbol_; }
    void turn_down(const Symbol& symbol, const Wish& wish) const;
    void insist_on_aims();

    std::shared_ptr<OrderFlow> flow_;
    std::optional<Outbox::Gathering> gathering_;
    bool is_watching_ = false;
    SymbolTable<double> targets_;
};

}  // namespace torvex
