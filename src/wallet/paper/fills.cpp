#include "wallet/paper/fills.h"

#include <algorithm>

namespace torvex {
namespace {

// What the market asks for a trade.
struct Deal {
    double price;
    double commission;
};

Deal priced(const Desk& desk, const Execution& order, double traded) {
    const TradingCosts& costs = desk.costs_of(order.symbol);
    const Candle& bar = desk.account.bars.find(order.symbol)->bar;
    const Side side = traded > 0.0 ? Side::buy : Side::sell;
    const double units = std::fabs(traded);
    // A limit order waits for its price instead of taking the market's.
    const double half_spread = order.kind == OrderKind::limit ? 0.0 : costs.spread.half_spread(order.price);
    const double quoted = order.price + toward(side, half_spread);
    const double price = costs.slippage.adjust(quoted, units, side, order.kind, bar);
    return {price, costs.commission.commission(units * price, units)};
}

std::optional<WalletError> untradable(const Desk& desk, const Execution& order, double traded) {
    if (!std::isfinite(traded)) return WalletError::non_finite_quantity;
    const Quote* quote = desk.account.bars.find(order.symbol);
    if (!quote) return WalletError::no_price;
    if (!is_price(order.price)) return WalletError::non_positive_price;
    const double near = touch(order.price);
    const bool is_outside = order.price < quote->bar.low - near || order.price > quote->bar.high + near;
    return is_outside ? std::optional(WalletError::price_outside_candle) : std::nullopt;
}

// The account's equity once the deal is done, with the symbol valued at the deal's price.
double equity_after(const Desk& desk, const Deal& deal, double position, const OtherPositions& rest) {
    return position * deal.price + desk.account.funds + rest.value - deal.commission;
}

std::optional<WalletError> unaffordable(const Desk& desk, const Execution& order, double position,
                                        const Deal& deal, const OtherPositions& rest) {
    if (!is_price(deal.price)) return WalletError::non_positive_price;
    const double traded = order.target - position;
    const double cost = traded * deal.price + deal.commission;
    if (traded > 0.0 && desk.ceiling().lacks_cash(cost, desk.account.funds))
        return WalletError::insufficient_funds;
    const double gross = std::fabs(order.target) * deal.price;
    if (std::fabs(order.target) > std::fabs(position) &&
        desk.ceiling().is_exceeded(gross, equity_after(desk, deal, position, rest), rest.gross)) {
        return WalletError::exposure_limit;
    }
    if (!std::isfinite(desk.account.funds - cost)) return WalletError::non_finite_quantity;
    return std::nullopt;
}

void book(Desk& desk, const Execution& order, const Fill& fill) {
    Account& account = desk.account;
    const Protective::Guarded before = desk.guarded(fill.symbol);
    // What lies beside an order that closes its part stays as it was to the last bit.
    const bool closes = order.target == order.beside;
    const double held = closes ? order.beside : account.position(fill.symbol) + fill.signed_units();
    is_flat(held) ? account.positions.erase(fill.symbol) : void(account.positions[fill.symbol] = held);
    if (desk.is_aside(fill.id)) desk.put_aside(fill);

    Protective* legs = account.protective.find(fill.symbol);
    if (!legs) return;
    legs->keep_after(fill.id, before, desk.guarded(fill.symbol), account.bars.find(fill.symbol)->close_before);
    if (legs->is_empty()) account.protective.erase(fill.symbol);
}

struct Fitted {
    double target;
    std::optional<WalletError> error;  // why it is not what was asked for
};

// One step of fitting: the target that the account could carry at the costs of the order as it is.
Fitted shrunk(const Desk& desk, const Execution& order, const OtherPositions& rest) {
    const double position = desk.account.position(order.symbol);
    const double own_target = order.target - order.beside;
    const double traded = order.target - position;
    const Deal deal = priced(desk, order, traded);
    if (!is_price(deal.price)) {
        // The bar is too thin for the order. A short that was to grow is not bought back for that.
        const bool is_held_side = (position - order.beside) * own_target > 0.0;
        return {is_held_side ? position : order.beside, WalletError::non_positive_price};
    }

    Fitted fitted{order.target, {}};
    const double cost = traded * deal.price + deal.commission;
    if (traded > 0.0 && desk.ceiling().lacks_cash(cost, desk.account.funds)) {
        // Only what is traded shrinks. Scaling the whole target would sell from a position that was to grow.
        const double bought = traded * std::clamp(desk.account.funds / cost, 0.0, 1.0);
        fitted = {position + bought, WalletError::insufficient_funds};
        if ((fitted.target - order.beside) * own_target < 0.0) fitted.target = order.beside;
    }

    const double gross = deal.price * std::fabs(order.target);
    const double equity = equity_after(desk, deal, position, rest);
    if (std::fabs(order.target) > std::fabs(position) &&
        desk.ceiling().is_exceeded(gross, equity, rest.gross)) {
        // What is held beside the order takes its part of the room, or adds to it from the other side.
        const double taken = std::copysign(order.beside, order.beside * own_target) * deal.price;
        const double room = desk.settings.exposure_ceiling() * equity - rest.gross - taken;
        const double own_gross = deal.price * std::fabs(own_target);
        const double carried = order.beside + own_target * std::clamp(room / own_gross, 0.0, 1.0);
        if (!fitted.error) return {carried, WalletError::exposure_limit};
        // A lack of cash never turns a purchase into a sale.
        fitted.target = std::max(position, std::min(carried, fitted.target));
    }
    return fitted;
}

// One or two steps are enough unless the order is so large for its bar that its own slippage decides.
constexpr int kFittingSteps = 64;

// Shrinks the order until the account can carry it with its costs, which depend on its size.
Fitted fit_to_account(const Desk& desk, Execution order, const OtherPositions& rest) {
    const double position = desk.account.position(order.symbol);
    const bool only_sells = order.target <= position && std::fabs(order.target) <= std::fabs(position);
    std::optional<WalletError> error;
    for (int step = 0; step < kFittingSteps && order.target != order.beside && !only_sells; ++step) {
        const Fitted next = shrunk(desk, order, rest);
        if (!next.error) break;
        const bool has_settled = std::fabs(order.target - next.target) <= tolerance(order.target);
        order.target = next.target;
        error = next.error;
        if (has_settled) break;
    }
    return {order.target, error};
}

}  // namespace

OtherPositions rest_beside(const Account& account, const Execution& order, Mark mark) {
    const bool grows = std::fabs(order.target) > std::fabs(account.position(order.symbol));
    return grows ? account.other_positions(order.symbol, mark) : OtherPositions();
}

std::expected<std::optional<Fill>, WalletError> fill_at(Desk& desk, Execution order,
                                                         const OtherPositions& rest, double requested) {
    // A remainder that counts as flat is traded too. Left behind, it would leave the books without a fill.
    if (is_flat(order.target - order.beside)) order.target = order.beside;
    const double position = desk.account.position(order.symbol);
    const double traded = order.target - position;
    if (is_flat(traded)) return std::nullopt;
    if (const auto error = untradable(desk, order, traded)) return std::unexpected(*error);
    const Deal deal = priced(desk, order, traded);
    if (const auto error = unaffordable(desk, order, position, deal, rest)) return std::unexpected(*error);

    desk.account.funds -= traded * deal.price + deal.commission;
    const double units = std::fabs(traded);
    const Fill filled{order.symbol,    traded > 0.0 ? Side::buy : Side::sell,
                       units,           deal.price,
                       order.kind,      order.id,
                       deal.commission, std::fmax(std::fabs(requested - position), units)};
    book(desk, order, filled);
    desk.log.add(filled);
    return filled;
}

void execute(Desk& desk, Execution order, Mark mark, bool is_fitted, std::vector<Fill>& filled) {
    const auto log_refusal = [&](WalletError error) {
        desk.log.add(Rejection{order.id, order.symbol, error, order.kind});
    };
    // Without a price a share of the account is no units, which must not pass for nothing to do.
    if (is_fitted && !is_price(order.price)) return log_refusal(WalletError::non_positive_price);

    const double position = desk.account.position(order.symbol), requested = order.target;
    const OtherPositions rest = rest_beside(desk.account, order, mark);
    std::optional<WalletError> shortfall;
    // Without a number for the rest there is nothing to fit to, and what grows is refused.
    if (is_fitted && !std::isnan(rest.gross)) {
        const Fitted fitted = fit_to_account(desk, order, rest);
        order.target = fitted.target;
        shortfall = fitted.error;
    }

    const auto outcome = fill_at(desk, order, rest, requested);
    if (!outcome) {
        log_refusal(outcome.error());
    } else if (*outcome) {
        if (!desk.is_aside(order.id)) filled.push_back(**outcome);
    } else if (shortfall && !is_flat(requested - position)) {
        log_refusal(*shortfall);
    }
}

}  // namespace torvex
