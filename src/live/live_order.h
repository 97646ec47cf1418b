// An order at a venue, as the account follows it from the moment before it is sent until all that it traded was
// told.
#pragma once

#include "base/records.h"
#include "snapshot/saved_symbol.h"
#include "wallet/order.h"

namespace torvex {

inline Json save(OrderKind kind) { return text(kind); }
Status load(const Json& saved, OrderKind& kind, Reading = Reading::state);

// What an order has traded so far.
struct Traded {
    double units = 0.0, cost = 0.0, fee = 0.0;  // the cost without the fee

    Traded operator-(const Traded& before) const {
        return {units - before.units, cost - before.cost, fee - before.fee};
    }
    Traded operator+(const Traded& other) const {
        return {units + other.units, cost + other.cost, fee + other.fee};
    }

    static constexpr const char* name = "struct Traded";
    static constexpr auto fields() {
        return std::tuple{state("units", &Traded::units), state("cost", &Traded::cost),
                          state("fee", &Traded::fee)};
    }
};

// One execution of anybody's order on the account.
struct VenueFill {
    std::string fill_id{}, order_id{};
    std::int64_t time = 0;
    Symbol symbol{""};
    Side side = Side::buy;
    double units = 0.0, price = 0.0, fee = 0.0;

    static constexpr const char* name = "struct VenueFill";
    static constexpr auto fields() {
        return std::tuple{state("fill_id", &VenueFill::fill_id), state("order_id", &VenueFill::order_id),
                          state("time", &VenueFill::time),       state("symbol", &VenueFill::symbol),
                          state("side", &VenueFill::side),       state("units", &VenueFill::units),
                          state("price", &VenueFill::price),     state("fee", &VenueFill::fee)};
    }
};

struct LiveOrder {
    Symbol symbol{""};
    Side side = Side::buy;
    OrderKind kind = OrderKind::market;
    double units = 0.0;
    double asked = 0.0;                   // the units before they were cut to what the account can pay
    double price = 0.0;                   // the limit or the trigger; 0 where it trades at once
    std::optional<double> take_profit{};  // the other trigger of a stop that is also a take-profit
    bool reduces = false;                 // whether it may only take off the position
    bool is_of_run = false;

    OrderId id{}, take_profit_id{};
    std::string client_id{};  // our name for it, by which it is found whatever became of the answer
    std::string venue_id{};   // the venue's, once known
    std::int64_t expiry = 0;  // when it can no longer arrive, in milliseconds since 1970

    bool is_known = false;    // whether the venue has said that it has it
    bool is_missing = false;  // and then that it hasn't
    bool is_over = false;     // whether nothing of it trades any more
    bool is_found = false;    // whether it is of a dead process, and newer than the saved state
    Traded traded{};
    Traded told{};  // what of it has become fills

    bool rests() const { return price > 0.0; }
    bool is_leg() const { return rests() && kind != OrderKind::limit; }
    bool is_for(OrderId asked) const { return id == asked || (take_profit && take_profit_id == asked); }
    double left() const { return is_over ? 0.0 : std::fmax(units - traded.units, 0.0); }
    Traded untold() const { return traded - told; }
    // What it has traded, as if somebody else had.
    VenueFill as_fill(const Traded& some, std::int64_t time) const {
        return {venue_id, venue_id, time, symbol, side, some.units, some.cost / some.units, some.fee};
    }

    static constexpr const char* name = "struct LiveOrder";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &LiveOrder::symbol),
                          state("side", &LiveOrder::side),
                          state("kind", &LiveOrder::kind),
                          state("units", &LiveOrder::units),
                          state("asked", &LiveOrder::asked),
                          state("price", &LiveOrder::price),
                          state("take_profit", &LiveOrder::take_profit),
                          state("reduces", &LiveOrder::reduces),
                          state("is_of_run", &LiveOrder::is_of_run),
                          state("id", &LiveOrder::id),
                          state("take_profit_id", &LiveOrder::take_profit_id),
                          state("client_id", &LiveOrder::client_id),
                          state("venue_id", &LiveOrder::venue_id),
                          state("expiry", &LiveOrder::expiry),
                          state("is_known", &LiveOrder::is_known),
                          state("is_over", &LiveOrder::is_over),
                          state("traded", &LiveOrder::traded),
                          state("told", &LiveOrder::told)};
    }
};

}  // namespace torvex
