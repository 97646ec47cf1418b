// What an account holds beside the symbol of an order, valued at the prices of one moment. Added up once for all
// orders of that moment, and kept up as they fill.
#pragma once

#include "wallet/paper/account.h"

namespace torvex {

struct OtherPositions {
    double value = 0.0;
    double gross = 0.0;
    bool have_grown = false;  // since that moment, together with the symbol
};

class Exposure {
public:
    Exposure(const Account& account, Mark mark) : account_(account), mark_(mark) {}

    OtherPositions beside(const Symbol& symbol);

    // What is about to go is no exposure beside other orders. It counts again once it is its own order's turn.
    void leave(double gross) { all().gross -= gross; }

    // A fill has moved the symbol, beside which the rest is as it was.
    void moved(const Symbol& symbol, const OtherPositions& rest);

private:
    OtherPositions& all();
    double value_of(const Symbol& symbol) const {
        return account_.position(symbol) * account_.price(symbol, mark_);
    }

    const Account& account_;
    Mark mark_;
    std::optional<OtherPositions> all_;  // once an order has asked
    double first_gross_ = 0.0;           // before any has filled
};

}  // namespace torvex
