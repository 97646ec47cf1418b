// What the children of a portfolio want of one symbol, gathered into one order.
#pragma once

#include <algorithm>
#include <functional>

#include "base/records.h"
#include "snapshot/saved_symbol.h"
#include "wallet/order.h"
#include "wallet/rules.h"

namespace torvex {

// What a child asks for: to hold a size on a side.
struct Request {
    Side side;
    Size size;
    OrderId id;
    double most = std::numeric_limits<double>::infinity();  // of what it holds, after a rebalance
    double target = 0.0;                                    // the signed units that it comes to, at some prices

    bool wants(double units) const { return size.number != 0.0 && toward(side, units) > 0.0; }  // that side

    static constexpr const char* name = "struct Request";
    static constexpr auto fields() {
        return std::tuple{state("side", &Request::side), state("size", &Request::size),
                          state("id", &Request::id), defaulted("most", &Request::most)};
    }
};

// Signed units for one ledger: what its owner asks to trade, or his share of what was traded.
struct Move {
    std::uint64_t row;  // of the ledger
    double delta;
    OrderId id;                        // of the request
    std::optional<Request> request{};  // absent where the units are all that counts
    bool is_rest = false;              // of a fill that is for somebody else

    static constexpr const char* name = "struct Leg";
    static constexpr auto fields() {
        return std::tuple{state("idx", &Move::row), state("delta", &Move::delta), state("id", &Move::id),
                          added("request", &Move::request)};
    }
};
using Moves = std::vector<Move>;

double sum(const Moves& moves, auto amount) {
    double whole = 0.0;
    for (const Move& move : moves) whole += amount(move);
    return whole;
}
inline double sum(const Moves& moves) { return sum(moves, std::mem_fn(&Move::delta)); }

// Amounts of a move: all of it on one side, or for one ledger.
inline auto traded_on(Side side) {
    return [side](const Move& move) { return std::fmax(toward(side, move.delta), 0.0); };
}
inline auto moved_by(std::uint64_t row) {
    return [row](const Move& move) { return move.row == row ? move.delta : 0.0; };
}

struct Flow {
    Symbol symbol{""};
    Moves moves{};
    double delta = 0.0;              // of all moves together
    std::optional<OrderId> order{};  // the account's; none where the children trade with each other alone
    bool stands = true;              // whether the order waits: for a bar of its symbol, or to reach a venue

    // There a stop can trade while the order waits, and the market may have too little for it. On paper orders fill before
    // stops, and what they lack is room on the account.
    std::optional<bool> is_at_venue{};

    const Move* move_of(std::uint64_t row) const {
        const auto move = std::ranges::find(moves, row, &Move::row);
        return move == moves.end() ? nullptr : &*move;
    }
    double delta_of(std::uint64_t row) const { return sum(moves, moved_by(row)); }

    // A child asks for a position. What it trades beside the order changes how far it is from that.
    void trade_beside(std::uint64_t row, double units) {
        for (Move& move : moves) {
            if (move.row != row) continue;
            move.delta -= units;
            delta -= units;
        }
    }

    // A stop has closed a position, or a part, and with that the wish for another size of it.
    void end_resize(std::uint64_t row, double held) {
        for (Move& move : moves) {
            if (move.row != row || (move.request && !move.request->wants(held))) continue;
            if (order) return trade_beside(row, move.delta);
            move.request = {Side::buy, Size::units(0.0), move.id};  // somebody has agreed to trade with him
        }
    }

    static constexpr const char* name = "struct PendingFlow";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &Flow::symbol),      state("legs", &Flow::moves),
                          state("market_delta", &Flow::delta), added("order", &Flow::order),
                          defaulted("stands", &Flow::stands),  added("is_at_venue", &Flow::is_at_venue)};
    }
};

}  // namespace torvex
