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
std::optional<WalletError> insolvent(const Desk& desk, const Units& target) {
    const Account& account = desk.account;
    const double position = account.position(target.symbol), price = account.price(target.symbol);
    const double bought = target.units - position;
    if (bought > 0.0 && desk.ceiling().lacks_cash(bought * price, account.funds))
        return WalletError::insufficient_funds;
    if (std::fabs(target.units) <= std::fabs(position)) return std::nullopt;

    const OtherPositions rest = account.other_positions(target.symbol, Mark::close);
    const double equity = rest.value + (position * price + account.funds);
    const bool exceeds = desk.ceiling().is_exceeded(std::fabs(target.units) * price, equity, rest.gross);
    return exceeds ? std::optional(WalletError::exposure_limit) : std::nullopt;
}

}  // namespace

// What the user holds of a symbol, for the orders of a run.
std::optional<double> PaperWallet::holdings(const Symbol& symbol) const {
    const double held = desk_.aside ? desk_.aside->units(symbol) : 0.0;
    return held == 0.0 ? std::nullopt : std::optional(held);
}

Submission PaperWallet::refuse_order(OrderId id, const Symbol& symbol, WalletError error) {
    desk_.log.add(Rejection{id, symbol, error, OrderKind::market});
    return std::unexpected(error);
}

Submission PaperWallet::set_position(const Units& target) {
    const OrderId id = desk_.account.next_id.take();
    if (!std::isfinite(target.units)) return refuse_order(id, target.symbol, WalletError::non_finite_quantity);
    if (const auto error = unpriced(desk_.account, target.symbol))
        return refuse_order(id, target.symbol, *error);
    const std::optional<double> holdings = this->holdings(target.symbol);
    const Units whole{target.symbol, holdings.value_or(0.0) + target.units};
    if (const auto error = insolvent(desk_, whole)) return refuse_order(id, target.symbol, *error);
    desk_.account.pending[target.symbol] = TargetOrder{target.units, id, holdings};
    return id;
}

Submission PaperWallet::set(const Symbol& symbol, Side side, Size size) {
    const OrderId id = desk_.account.next_id.take();
    if (const auto error = unpriced(desk_.account, symbol)) return refuse_order(id, symbol, *error);
    if (!std::isfinite(size.number)) return refuse_order(id, symbol, WalletError::non_finite_quantity);
    const std::optional<double> holdings = this->holdings(symbol);
    if (size.kind == Size::Kind::units) {
        const Units target{symbol, holdings.value_or(0.0) + toward(side, std::fabs(size.number))};
        if (const auto error = insolvent(desk_, target)) return refuse_order(id, symbol, *error);
    }
    desk_.account.pending[symbol] = SizedOrder{side, size, id, holdings};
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
    const OrderId id = desk_.account.next_id.take();
    if (!std::isfinite(trigger) || !std::isfinite(size.number)) {
        return refuse_order(id, symbol, WalletError::non_finite_quantity);
    }
    desk_.account.protective[symbol].*leg = Leg{trigger, size, id, holdings(symbol)};
    return id;
}

Submission PaperWallet::set_limit(const Symbol& symbol, Side side, Size size, double limit) {
    // A bad price is no order yet: it takes no id and leaves no record.
    if (!std::isfinite(limit) || limit <= 0.0) return std::unexpected(WalletError::non_positive_price);
    const OrderId id = desk_.account.next_id.take();
    if (!std::isfinite(size.number)) return refuse_order(id, symbol, WalletError::non_finite_quantity);
    desk_.account.limits[symbol] = {side, size, limit, id, holdings(symbol)};
    return id;
}

Refusable PaperWallet::cancel_protective(const Symbol& symbol) {
    desk_.account.protective.erase(symbol);
    return {};
}

Refusable PaperWallet::cancel_limit(const Symbol& symbol) {
    desk_.account.limits.erase(symbol);
    return {};
}

Refusable PaperWallet::cancel(OrderId id) {
    desk_.account.drop_orders([&](OrderId working) { return working == id; });
    return {};
}

}  // namespace torvex
