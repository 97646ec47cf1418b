#include "live/budget.h"

#include <algorithm>

#include "live/checks.h"
#include "live/fills.h"
#include "wallet/target.h"

namespace torvex {

Ledger owned_now(const OrderFlow& flow, const Wallet& account) {
    if (flow.state.run) return owned_by_run(flow);
    Ledger owned{flow.account().cash};
    for (const auto& [symbol, units] : account.positions()) owned.positions[symbol].units = units;
    return owned;
}

Marks prices_now(OrderFlow& flow, const Ledger& owned, const SymbolTable<Wish>& wishes) {
    Marks prices;
    for (const auto& [symbol, wish] : wishes) prices[symbol] = flow.price_of(symbol);
    for (const Units& held : owned.held()) prices[held.symbol] = flow.price_of(held.symbol);
    std::vector<Symbol> symbols;
    for (const auto& [symbol, price] : prices) symbols.push_back(symbol);
    const Answer<SymbolTable<double>> now = flow.venue().fetch_prices(symbols);
    if (!now) flow.log.add(now.error());
    for (const auto& [symbol, price] : now.value_or(SymbolTable<double>())) {
        if (price > 0.0) prices[symbol] = price;
    }
    return prices;
}

std::vector<Claim> Budget::claims_of(const SymbolTable<Wish>& wishes) const {
    const bool is_spot = flow.venue().traits().is_spot;
    const double equity = owned.equity(prices);
    std::vector<Claim> claims;
    for (const auto& [symbol, wish] : wishes) {
        const double price = prices(symbol), held = owned.position(symbol);
        const bool is_share = wish.size.is_share_of_account() || wish.is_fitted;
        const Ceiling ceiling = is_share && !wish.is_fitted ? account.ceiling(symbol, wish.size)
                                                            : Ceiling{std::numeric_limits<double>::infinity()};
        double asked = target_of(wish.side, wish.size, price, {account.funds(), equity, held});
        const bool is_short = is_spot && asked < -kFlat;
        if (is_short) {
            flow.log.add(cant_be_short(symbol));
            asked = 0.0;
        }
        claims.push_back({symbol, wish.id, held, asked, price, is_share, ceiling});
        if (is_short && is_flat(held)) {
            claims.back().refusal = WalletError::unsupported;
        } else if (is_short) {
            flow.log.add(Rejection{wish.id, symbol, WalletError::unsupported, OrderKind::market});
        }
    }
    std::ranges::sort(claims, {}, &Claim::turn);
    return claims;
}

void Budget::fit(std::vector<Claim>& purchases) const {
    const double equity = owned.equity(prices);
    Purse{owned.cash, equity, owned.gross(prices)}.fit(purchases);
    const VenueTraits traits = flow.venue().traits();
    if (!traits.is_spot) return;
    // Where the money is not quite enough for all of them and their fees, each gets less.
    const double room = 1.0 + traits.purchase_room, money = std::fmax(account.funds(), 0.0);
    double cost = 0.0;
    for (const Claim& claim : purchases) cost += claim.change() * claim.price * room;
    const double share = cost > money ? money / cost : 1.0;
    // What earlier purchases have left for their fees is no money to enter with: a strategy that is in with that little
    // would not enter again.
    const double crumb = flow.state.run ? 2.0 * traits.purchase_room * equity : 0.0;
    for (Claim& claim : purchases) {
        claim.target = claim.held + claim.change() * share;
        const bool is_crumb =
            is_flat(claim.held) && claim.target * claim.price < crumb && claim.asked * claim.price > crumb;
        if (is_crumb || (!claim.is_share && share * room * room < 1.0))
            claim.refusal = WalletError::insufficient_funds;
    }
}

}  // namespace torvex
