// How the positions that are asked for become orders. Those of one bar go out together: what makes room goes first, and
// what is bought has its share of the money that is there then.
#pragma once

#include "live/wishes.h"
#include "portfolio/marks.h"
#include "wallet/purse.h"

namespace torvex {

class MarketOrders {
public:
    MarketOrders(OrderFlow& flow, Wishes& wishes, const Wallet& account)
        : flow_(flow), wishes_(wishes), account_(account) {}

    // At once, or together with all that is asked for on the bar.
    Submission ask(const Symbol& symbol, Side side, Size size);
    Submission send(const SymbolTable<Wish>& wishes);  // gives the answer to the last of them

private:
    Answer<void> check_entry(const Symbol& symbol, const Wish& wish) const;
    void refuse_what_never_trades(std::vector<Claim>& claims);
    void refuse_what_was_fed_wrong(std::vector<Claim>& purchases, const Marks& prices);
    bool is_room_due() const;
    Submission carry_out(const Claim& claim, const Wish& wish);
    Submission give_up(const Symbol& symbol, const Wish& wish, const LiveError& error);

    // --- one order for a position ---
    Answer<void> trade(const Claim& claim, const Wish& wish);
    bool make_way(const Claim& claim, const InstrumentGrid& grid);
    Answer<double> units_to_trade(const Claim& claim, double held) const;
    Answer<void> leave_unsent(const Claim& claim, const Wish& wish, const InstrumentGrid& grid, double held,
                              double units);
    void add_empty_order(const Claim& claim, double asked);
    void end_guards(const Claim& claim, double held_before, std::optional<OrderId> last_to_end);

    OrderFlow& flow_;
    Wishes& wishes_;
    const Wallet& account_;
};

}  // namespace torvex
