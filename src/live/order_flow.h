// How orders reach a venue, and how the account learns what became of them. It is the same for every venue.
//
// An order is written down before it is sent, and it is sent once. If no clear answer comes, the venue is asked
// for it by its client id until it knows the order, or until the order is too old to arrive any more:
//
//     written down --> known to the venue --> over --> told, and forgotten
//                 `--> refused, or never arrived
//
// What an order has traded is what the venue says of the order itself. So no page of fills, no repetition and no
// restart can count a trade twice or miss one.
#pragma once

#include <set>

#include "live/live_log.h"
#include "live/live_state.h"
#include "live/venue/backend.h"

namespace torvex {

class OrderFlow {
public:
    explicit OrderFlow(std::unique_ptr<VenueBackend> venue);

    VenueBackend& venue() const { return *venue_; }
    const VenueAccount& account() const { return account_; }  // moved by our own trades until the next reading
    void take_leverage(const Symbol& symbol, std::optional<double> leverage);  // that was asked for by itself
    double held(const Symbol& symbol) const;
    double missing(const Symbol& symbol) const;  // what the last answer lacked of it

    // --- whose it is: the run's during a run, and else the account's ---
    LiveTrader& trader() { return state.trader(); }
    const LiveTrader& trader() const { return state.trader(); }
    bool is_own(const LiveOrder& order) const { return order.is_of_run == state.run.has_value(); }
    double own(const Symbol& symbol) const;  // with what was traded and not told yet
    double price_of(const Symbol& symbol) const;
    bool is_sellable(const Symbol& symbol, double units) const;

    // --- reading: reading.cpp ---
    // The account and its orders, as they stand at one moment.
    Answer<void> read();
    bool is_read() const { return is_read_; }  // whether the last reading succeeded
    void forget_reading() { is_read_ = false, read_at_ = 0; }
    // Whether the last reading is still good: it is young, and nothing was sent since.
    bool is_current() const;
    // The executions since the last call that were not of our orders; during a run, not of the run's.
    std::vector<VenueFill> take_others_fills() { return std::exchange(state.others_fills, {}); }

    // --- orders ---
    // Both return once the order's fate is known, or after a while. An error says that the order was not placed. One that
    // surely never arrived is sent anew before that, under another id. What the venue doesn't take in one order goes out
    // in several.
    Answer<void> place(const LiveOrder& order);  // whose client id, if any, is the mark to send it under
    static std::int64_t sent_at(const LiveOrder& order);  // 0 for an order that did not go out here
    bool withdraw(const std::string& client_id);          // tells whether nothing of it can trade any more

    // Waits a while until the symbol, or any, has no market order under way, and no order of which nobody knows
    // whether it arrived.
    bool settle(const Symbol& symbol);
    bool settle_all();
    // The sizes that a symbol trades in, once nothing about it is uncertain.
    Answer<InstrumentGrid> settled_grid(const Symbol& symbol);
    // Asks once what has become of some orders that are not over, or of all.
    Answer<void> follow(const std::function<bool(const LiveOrder&)>& is_asked_for = {});

    // What an order was placed for, where that has an owner of its own.
    LiveHolding* holding_of(const LiveOrder& order);

    // --- other processes: recovery.cpp ---
    // New orders get a mark of their own.
    void renew_mark();
    // Whether a state is of this account, as far as both tell. The account does once it was read.
    Status check_owner(const LiveState& saved) const;
    // Goes on from the state of another process, or of an earlier time, which may have ordered more than it says.
    void restore(LiveState saved);
    LiveState state_to_save() const;
    // Where a second process trades for the same run, one of them comes after the other on each bar.
    void wait_for_turn();
    // The symbols in which the other has ordered something that wasn't known when this process did.
    std::set<Symbol> take_crowded() { return std::exchange(crowded_, {}); }

    LiveState state;
    LiveLog log;

private:
    // How long an order may be under way to the venue, and how much longer as far as clocks can be trusted.
    static constexpr std::int64_t kValidity = 5'000, kLate = 3'000;  // in milliseconds

    Answer<void> place_whole(LiveOrder order);
    bool fit_anew(LiveOrder& order);
    Answer<void> send(LiveOrder order);
    bool await(const std::function<bool(const LiveOrder&)>& is_awaited);
    void learn(LiveOrder& order, const OrderState& now);
    void spend_guards(const LiveOrder& order, double units);
    void move(const Symbol& symbol, double units, std::int64_t time);
    bool doubt_holdings();
    Answer<void> take_transfers();
    double own_of(const std::string& asset) const;
    Answer<VenueAccount> fetch_account();
    Answer<void> recover();
    Answer<void> take_over(const std::string& mark, std::int64_t until);
    void take_back(const LiveOrder& order, std::vector<std::string> ids);
    Answer<void> seek_company(const std::vector<VenueFill>& fills);
    void meet(const LiveOrder& order);
    bool is_beside_another() const;
    void recover_holdings();
    void recover_guards(LiveOrder& order);
    Answer<std::vector<VenueFill>> fetch_unseen_fills();
    bool take_fills(std::vector<VenueFill> fills);

    LiveOrder* find(const std::string& client_id);
    Guards& guards_behind(const LiveOrder& leg);
    LiveHolding* closed_by(const LiveOrder& order);
    void renew_process();
    std::string new_client_id(const std::string& mark);
    static std::string mark_of(std::string_view client_id);
    static std::string process_of(const LiveOrder& order);

    std::unique_ptr<VenueBackend> venue_;
    VenueAccount account_;
    std::map<std::string, std::int64_t> traded_at_;  // the assets that have traded since the last reading
    std::uint64_t news_ = 0;                         // counts what was learned
    bool is_read_ = false;
    bool knows_held_ = false;         // whether `state.held` is by a reading
    std::int64_t read_at_ = 0;        // when the last reading was; 0 where another one is due
    std::vector<std::string> marks_;  // of this process

    // What another process may have ordered.
    struct Recovery {
        std::string mark;
        std::int64_t since;       // the stamp of the last order that is known
        std::int64_t not_before;  // when nothing of an ended process can arrive any more
    };
    std::optional<Recovery> recovery_;

    // Another process beside this one.
    std::int64_t began_at_;
    bool seeks_company_ = false;  // it may have ordered something
    std::set<Symbol> crowded_;
};

}  // namespace torvex
