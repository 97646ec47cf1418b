#include "wallet/paper/paper_wallet.h"

namespace torvex {
namespace {

std::optional<WalletError> unpriced(const Account& account, const Symbol& symbol) {
    const Quote* quote = account.bars.find(symbol);
    if (!quote) return WalletError::no_price;
    return quote->bar.close <= 0.0 ? std::optional(WalletError::non_positive_price) : std::nullopt;
}

// Why the account could not carry the target if it filled at the last close. The fill tests again, against the
// account and the price of its time.
std::optional<WalletError> insolvent(const Books& books, const Units& target) {
    const Account& account = books.account;
    const double position = account.position(target.symbol), price = account.price(target.symbol);
    const double bought = target.units - position;
    if (bought > 0.0 && books.lacks_cash(bought * price)) return WalletError::insufficient_funds;
    if (std::fabs(target.units) <= std::fabs(position)) return std::nullopt;

    const RestOfBook rest = account.rest_of_book(target.symbol, Mark::close);
    const double equity = rest.value + (position * price + account.funds);
    const bool exceeds = books.exceeds_ceiling(std::fabs(target.units) * price, equity, rest.gross);
    return exceeds ? std::optional(WalletError::exposure_limit) : std::nullopt;
}

}  // namespace

Submission PaperWallet::refuse_order(OrderId id, const Symbol& symbol, WalletError error) {
    books_.log.add(Rejection{id, symbol, error, OrderKind::market});
    return std::unexpected(error);
}

Submission PaperWallet::set_position(const Units& target) {
    const OrderId id = books_.account.next_id.take();
    if (!std::isfinite(target.units)) return refuse_order(id, target.symbol, WalletError::non_finite_quantity);
    if (const auto error = unpriced(books_.account, target.symbol))
        return refuse_order(id, target.symbol, *error);
    if (const auto error = insolvent(books_, target)) return refuse_order(id, target.symbol, *error);
    books_.account.pending[target.symbol] = TargetOrder{target.units, id};
    return id;
}

Submission PaperWallet::set(const Symbol& symbol, Side side, Size size) {
    const OrderId id = books_.account.next_id.take();
    if (const auto error = unpriced(books_.account, symbol)) return refuse_order(id, symbol, *error);
    if (!std::isfinite(size.number)) return refuse_order(id, symbol, WalletError::non_finite_quantity);
    if (size.kind == Size::Kind::units) {
        const Units target{symbol, toward(side, std::fabs(size.number))};
        if (const auto error = insolvent(books_, target)) return refuse_order(id, symbol, *error);
    }
    books_.account.pending[symbol] = SizedOrder{side, size, id};
    return id;
}

Submission PaperWallet::set_stop(const Symbol& symbol, double trigger, Size size) {
    return set_leg(symbol, &Protective::stop, trigger, size);
}
Submission PaperWallet::set_take_profit(const Symbol& symbol, double trigger, Size size) {
    return set_leg(symbol, &Protective::take_profit, trigger, size);
}
Submission PaperWallet::set_leg(const Symbol& symbol, std::optional<Leg> Protective::*leg, double trigger,
                                Size size) {
    const OrderId id = books_.account.next_id.take();
    if (!std::isfinite(trigger) || !std::isfinite(size.number)) {
        return refuse_order(id, symbol, WalletError::non_finite_quantity);
    }
    books_.account.protective[symbol].*leg = Leg{trigger, size, id};
    return id;
}

Submission PaperWallet::set_limit(const Symbol& symbol, Side side, Size size, double limit) {
    // A bad price is no order yet: it takes no id and leaves no record.
    if (!std::isfinite(limit) || limit <= 0.0) return std::unexpected(WalletError::non_positive_price);
    const OrderId id = books_.account.next_id.take();
    if (!std::isfinite(size.number)) return refuse_order(id, symbol, WalletError::non_finite_quantity);
    books_.account.limits[symbol] = {side, size, limit, id};
    return id;
}

Refusable PaperWallet::cancel_protective(const Symbol& symbol) {
    books_.account.protective.erase(symbol);
    return {};
}

Refusable PaperWallet::cancel_limit(const Symbol& symbol) {
    books_.account.limits.erase(symbol);
    return {};
}

Refusable PaperWallet::cancel(OrderId id) {
    Account& account = books_.account;
    account.pending.erase_if([&](const Pending& order) { return order.id() == id; });
    account.limits.erase_if([&](const RestingLimit& order) { return order.id == id; });
    account.protective.erase_if([&](Protective& legs) {
        legs.cancel(id);
        return legs.is_empty();
    });
    return {};
}

}  // namespace torvex
