// What the children of a portfolio want of one symbol, gathered into one order.
#pragma once

#include <algorithm>

#include "base/records.h"
#include "snapshot/saved_symbol.h"
#include "wallet/order.h"

namespace torvex {

// What a child asks for: to hold a size on a side.
struct Request {
    Side side;
    Size size;
    OrderId id;
    double most = std::numeric_limits<double>::infinity();  // of what it holds, after a rebalance
    double target = 0.0;                                    // the signed units that it comes to, at some prices

    static constexpr const char* name = "struct Request";
    static constexpr auto fields() {
        return std::tuple{state("side", &Request::side), state("size", &Request::size),
                          state("id", &Request::id), defaulted("most", &Request::most)};
    }
};

struct Flow {
    struct Move {
        std::uint64_t row;                 // of the child
        double delta;                      // the signed units that it asked to move
        OrderId id;                        // of its request
        std::optional<Request> request{};  // absent where the units are all that counts

        static constexpr const char* name = "struct Leg";
        static constexpr auto fields() {
            return std::tuple{state("idx", &Move::row), state("delta", &Move::delta), state("id", &Move::id),
                              added("request", &Move::request)};
        }
    };

    Symbol symbol{""};
    std::vector<Move> moves{};
    double delta = 0.0;              // of all moves together
    std::optional<OrderId> order{};  // the account's; none where the children trade with each other alone
    bool stands = true;              // whether no bar of its symbol has come since

    const Move* move_of(std::uint64_t row) const {
        const auto move = std::ranges::find(moves, row, &Move::row);
        return move == moves.end() ? nullptr : &*move;
    }
    double delta_of(std::uint64_t row) const {
        double units = 0.0;
        for (const Move& move : moves) units += move.row == row ? move.delta : 0.0;
        return units;
    }

    // A child asks for a position. What it trades beside the order changes how far it is from that.
    void trade_beside(std::uint64_t row, double units) {
        for (Move& move : moves) {
            if (move.row != row) continue;
            move.delta -= units;
            delta -= units;
        }
    }

    static constexpr const char* name = "struct PendingFlow";
    static constexpr auto fields() {
        return std::tuple{state("symbol", &Flow::symbol), state("legs", &Flow::moves),
                          state("market_delta", &Flow::delta), added("order", &Flow::order),
                          defaulted("stands", &Flow::stands)};
    }
};

}  // namespace torvex
