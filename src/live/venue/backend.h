// What the order flow asks of a venue. Each venue is one file that signs, asks and reads; it decides nothing.
#pragma once

#include <span>

#include "live/grid.h"
#include "live/live_order.h"
#include "live/outside.h"
#include "live/venue/live_error.h"
#include "wallet/symbol_table.h"

namespace torvex {

struct VenueTraits {
    std::string quote_ccy;
    const char* data_source;
    bool is_demo;  // whether the money is play money
    bool is_spot;  // positions are balances: never negative, and held back by the orders that would sell them
    // What a purchase may cost beyond its size at the last price, as a share of it: the fee, and a price that has
    // moved on.
    double purchase_room;
    bool links_legs;                 // whether one order can be both the stop and the take-profit
    std::size_t longest_id;          // how many letters and digits a client id may have
    std::chrono::milliseconds rest;  // after which a venue that was asked too much answers some more
    bool stops_have_limits = false;  // over which a price can jump
    bool doubts_good_keys = false;   // now and then, for one request alone
};

struct VenueHolding {
    double units = 0.0;
    std::optional<double> price{};  // the venue's own, where it tells one
    double missing = 0.0;           // those of the units that the last answer lacked, though nobody has sold it
};

// The account, with what resting orders hold back. A swap counts as if it had been bought with cash, so that cash
// and positions make the equity on every venue.
struct VenueAccount {
    std::string owner{};  // something by which it is known again, and that is no secret
    double cash = 0.0;
    bool has_money = false;  // whether the venue has told of any, and be it 0
    double funds = 0.0;      // the cash that is free
    std::map<std::string, VenueHolding, std::less<>> holdings{};  // by asset
    std::map<std::string, double, std::less<>> leverage{};        // by symbol, where the venue has any
};

// What became of an order. A venue can have no such order for a moment after it was placed.
struct OrderState {
    enum class Stage { absent, working, over } stage = Stage::absent;
    std::string venue_id{};
    Traded traded{};
    std::vector<std::string> children{};  // other ids under which it trades
};

// Money that was brought to an account, or taken from it. Their numbers rise.
struct Transfer {
    std::uint64_t number;
    double amount;
};

// A page of executions, newest first if the venue keeps to it.
struct FillPage {
    std::vector<VenueFill> fills{};
    std::vector<LiveError> unreadable{};  // rows that were left out
    std::string next{};                   // names the page of older ones; empty at the end

    // An unclear row makes the page one that is to be asked for again.
    Answer<void> add(Answer<VenueFill> fill) {
        if (!fill && fill.error().sense != LiveError::Sense::refused) return std::unexpected(fill.error());
        fill ? fills.push_back(std::move(*fill)) : unreadable.push_back(std::move(fill.error()));
        return {};
    }
};

// What an account's owner can do about an error of its venue.
struct Advice {
    std::string_view error;  // a part of its text
    std::string_view text;
};

class VenueBackend {
public:
    virtual ~VenueBackend() = default;

    virtual VenueTraits traits() const = 0;

    // Asks once an hour for each symbol.
    Answer<InstrumentGrid> grid(const Symbol& symbol);
    // An order was refused, perhaps because they have just changed.
    void doubt_grids() { doubted_at_ = now(); }

    // Where the venue has several names for a symbol, its answers are read as if they had this one.
    virtual void call_it(const Symbol&) {}

    // What is held where there is a position in a symbol: a key of the account's holdings.
    virtual std::string asset_of(const Symbol& symbol) const = 0;

    virtual Answer<VenueAccount> fetch_account() = 0;

    // What they have last traded at. Symbols that the venue doesn't know are left out.
    virtual Answer<SymbolTable<double>> fetch_prices(std::span<const Symbol> symbols) = 0;

    // Sent once. The venue drops an order that arrives after its expiry, if it can.
    virtual Answer<std::string> place(const LiveOrder& order) = 0;  // gives the venue's id
    virtual Answer<void> cancel(const LiveOrder& order) = 0;        // a success only says that it was asked for

    // By their client ids. One answer for each order, or none at all where the venue can't be asked. What it refuses to
    // tell of one order says nothing about the others.
    virtual Answer<std::vector<Answer<OrderState>>> look_up(std::span<const LiveOrder> orders) = 0;
    // The orders since then that may have traded or still rest, and whose client ids begin with the mark. Those of
    // instruments that the venue no longer has can be missing.
    virtual Answer<std::vector<LiveOrder>> find_orders(std::string_view mark, std::int64_t since) = 0;
    virtual Answer<FillPage> fetch_fills(std::int64_t since, const std::string& page) = 0;
    // Where a run has all the money of an account, and not only what its orders have brought in.
    virtual Answer<std::vector<Transfer>> fetch_transfers(std::int64_t /*since*/) {
        return std::vector<Transfer>();
    }

    // The venue's clock, in milliseconds since 1970.
    std::int64_t now() const { return outside_.now() + clock_ahead_; }
    std::int64_t clock_ahead() const { return clock_ahead_; }  // of this machine's
    // When the last request went out. This machine's clock can be set before its answer comes.
    std::int64_t asked_at() const { return asked_at_; }
    void wait(std::chrono::milliseconds pause) const {
        outside_.wait(pause, [this] { return is_given_up(); });
    }
    std::uint64_t random() const { return outside_.random(); }

    // How often the venue has doubted a key, and then taken it.
    int doubts() const { return doubts_; }

    // Whether the program is to end. Then nobody waits any longer for a venue that does not answer, unless an order's
    // fate depends on it: while one of these lives, everything is waited for.
    bool is_interrupted() const { return outside_.is_interrupted(); }
    class Patience {
    public:
        explicit Patience(VenueBackend& venue) : venue_(venue) { ++venue_.patience_; }
        Patience(const Patience&) = delete;
        ~Patience() { --venue_.patience_; }

    private:
        VenueBackend& venue_;
    };

protected:
    VenueBackend(Outside outside, std::string base_url)
        : outside_(std::move(outside)), base_url_(std::move(base_url)) {}

    const std::string& base_url() const { return base_url_; }

    // Sends a request, and gives what the venue's envelope holds.
    Answer<Json> send(http::Request request);
    // The same, signed anew and sent again a few times: where a good key was refused, and else only what may arrive more
    // than once. A venue that was asked too much is given a rest, so a long list goes on with the page that it has
    // refused.
    Answer<Json> ask(const std::function<http::Request()>& sign);

    // Whether what was read of grids at that time is to be read anew.
    bool is_outdated(std::int64_t read_at) const;

    virtual Answer<Json> unwrap(int status, const Json& answer) const = 0;
    virtual std::span<const Advice> advice() const = 0;
    virtual Answer<InstrumentGrid> fetch_grid(const Symbol& symbol) = 0;

private:
    bool is_given_up() const;
    void read_clock(const http::Response& response, std::int64_t sent);
    Answer<Json> read(const http::Response& response) const;

    Outside outside_;
    std::string base_url_;
    int patience_ = 0;
    std::optional<std::int64_t> silent_since_;  // the first request that the venue has not answered
    std::int64_t clock_ahead_ = 0, asked_at_ = 0;
    int doubts_ = 0;
    struct KnownGrid {
        InstrumentGrid grid;
        std::int64_t read_at;
    };
    SymbolTable<KnownGrid> grids_;
    std::int64_t doubted_at_ = 0;
};

// The address's part that some venues want signed: path and query, exactly as they are sent.
std::string path_of(const http::Request& request, const std::string& base_url);

// 2024-05-01T12:34:56.789Z
std::string iso_time(std::int64_t milliseconds);

}  // namespace torvex
