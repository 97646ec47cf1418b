#include "wallet/paper/exposure.h"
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
    const double held = desk.own(target.symbol), price = account.price(target.symbol);
    if (only_shrinks(held, target.units)) return std::nullopt;
    const double bought = target.units - held;
    if (bought > 0.0 && desk.ceiling().lacks_cash(bought * price, account.funds))
        return WalletError::insufficient_funds;
    const double before = account.position(target.symbol), after = before + bought;
    if (std::fabs(after) <= std::fabs(before)) return std::nullopt;

    const OtherPositions rest = Exposure(account, Mark::close).beside(target.symbol);
    const double equity = rest.value + (before * price + account.funds);
    const bool exceeds = desk.ceiling().is_exceeded(std::fabs(after) * price, equity, rest.gross);
    return exceeds ? std::optional(WalletError::exposure_limit) : std::nullopt;
}

struct Trigger {
    double price, units;
    Size size = Size::position_fraction(1.0);
};

// The trigger of a kind that the price reaches first, among the holdings on the side of them all. It is for all who have
// theirs at that price.
std::optional<Trigger> first_trigger(std::span<const GuardedHolding> holdings, OrderKind kind) {
    double whole = 0.0;
    for (const GuardedHolding& holding : holdings) whole += holding.units;
    const bool is_fallen_to = (whole > 0.0) == (kind == OrderKind::stop);

    std::optional<Trigger> first;
    for (const GuardedHolding& holding : holdings) {
        const std::optional<double> price = holding.levels.of(kind);
        if (!price || !(holding.units * whole > 0.0)) continue;
        if (first && *price == first->price) {
            first->units += holding.units;
        } else if (!first || (is_fallen_to ? *price > first->price : *price < first->price)) {
            first = {*price, holding.units};
        }
    }
    if (first && !is_flat(whole - first->units)) first->size = Size::units(first->units);
    return first;
}

}  // namespace

Submission PaperWallet::refuse_order(OrderId id, const Symbol& symbol, WalletError error) {
    desk_.log.add(Rejection{id, symbol, error, OrderKind::market});
    return std::unexpected(error);
}

Submission PaperWallet::set_position(const Units& target) {
    const OrderId id = desk_.account.next_id.take();
    if (!std::isfinite(target.units)) return refuse_order(id, target.symbol, WalletError::non_finite_quantity);
    if (const auto error = unpriced(desk_.account, target.symbol))
        return refuse_order(id, target.symbol, *error);
    if (const auto error = insolvent(desk_, target)) return refuse_order(id, target.symbol, *error);
    desk_.account.pending[target.symbol].emplace<TargetOrder>(target.units, id);
    return id;
}

Submission PaperWallet::set(const Symbol& symbol, Side side, Size size) {
    const OrderId id = desk_.account.next_id.take();
    if (const auto error = unpriced(desk_.account, symbol)) return refuse_order(id, symbol, *error);
    if (!std::isfinite(size.number)) return refuse_order(id, symbol, WalletError::non_finite_quantity);
    if (size.kind == Size::Kind::units) {
        const Units target{symbol, toward(side, std::fabs(size.number))};
        if (const auto error = insolvent(desk_, target)) return refuse_order(id, symbol, *error);
    }
    desk_.account.pending[symbol].emplace<SizedOrder>(side, size, id);
    return id;
}

Units PaperWallet::awaited(const Symbol& symbol) const {
    const double held = desk_.own(symbol);
    const Pending* order = desk_.account.pending.find(symbol);
    if (!order || desk_.is_users(order->id())) return {symbol, held};
    return {symbol, desk_.target_of(*order, held, desk_.account.price(symbol), equity())};
}

Refusable PaperWallet::cancel_market(const Symbol& symbol) {
    desk_.account.pending.erase_if(symbol, [&](const Pending& order) { return !desk_.is_users(order.id()); });
    return {};
}

Submission PaperWallet::set_stop(const Symbol& symbol, double trigger, Size size) {
    return protect(symbol, OrderKind::stop, trigger, size);
}
Submission PaperWallet::set_take_profit(const Symbol& symbol, double trigger, Size size) {
    return protect(symbol, OrderKind::take_profit, trigger, size);
}
Submission PaperWallet::protect(const Symbol& symbol, OrderKind kind, double trigger, Size size) {
    const OrderId id = desk_.account.next_id.take();
    if (!std::isfinite(trigger) || !std::isfinite(size.number)) {
        return refuse_order(id, symbol, WalletError::non_finite_quantity);
    }
    desk_.account.protective[symbol].of(kind).emplace(trigger, size, id);
    return id;
}

Submission PaperWallet::set_limit(const Symbol& symbol, Side side, Size size, double limit) {
    // A bad price is no order yet: it takes no id and leaves no record.
    if (!std::isfinite(limit) || limit <= 0.0) return std::unexpected(WalletError::non_positive_price);
    const OrderId id = desk_.account.next_id.take();
    if (!std::isfinite(size.number)) return refuse_order(id, symbol, WalletError::non_finite_quantity);
    desk_.account.limits[symbol] = {side, size, limit, id, {}};
    return id;
}

void PaperWallet::guard_holdings(std::span<GuardedHolding> holdings) {
    for (auto holding = holdings.begin(); holding != holdings.end();) {
        const Symbol& symbol = holding->symbol;
        const auto next = std::ranges::find_if(
            holding, holdings.end(), [&](const Symbol& other) { return other != symbol; },
            &GuardedHolding::symbol);
        const std::optional<Trigger> stop = first_trigger({holding, next}, OrderKind::stop),
                                     target = first_trigger({holding, next}, OrderKind::take_profit);
        const ProtectiveOrders* before = desk_.account.protective.find(symbol);
        if (before && ((before->stop && !stop) || (before->take_profit && !target))) cancel_protective(symbol);
        if (stop) set_stop(symbol, stop->price, stop->size);
        if (target) set_take_profit(symbol, target->price, target->size);
        holding = next;
    }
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
