#include "wallet/paper/fills.h"

#include <algorithm>

namespace torvex {
namespace {

bool is_price(double price) { return std::isfinite(price) && price > 0.0; }

// What the market asks for a trade.
struct Deal {
    double price;
    double commission;
};

Deal priced(const Books& books, const Execution& order, double traded) {
    const TradingCosts& costs = books.costs_of(order.symbol);
    const Candle& bar = books.account.bars.find(order.symbol)->bar;
    const Side side = traded > 0.0 ? Side::buy : Side::sell;
    const double units = std::fabs(traded);
    // A limit order waits for its price instead of taking the market's.
    const double half_spread = order.kind == OrderKind::limit ? 0.0 : costs.spread.half_spread(order.price);
    const double quoted = order.price + toward(side, half_spread);
    const double price = costs.slippage.adjust(quoted, units, side, order.kind, bar);
    return {price, costs.commission.commission(units * price, units)};
}

std::optional<WalletError> untradable(const Books& books, const Execution& order, double traded) {
    if (!std::isfinite(traded)) return WalletError::non_finite_quantity;
    const Quote* quote = books.account.bars.find(order.symbol);
    if (!quote) return WalletError::no_price;
    if (!is_price(order.price)) return WalletError::non_positive_price;
    const double near = touch(order.price);
    const bool is_outside = order.price < quote->bar.low - near || order.price > quote->bar.high + near;
    return is_outside ? std::optional(WalletError::price_outside_candle) : std::nullopt;
}

// The account's equity once the deal is done, with the symbol valued at the deal's price.
double equity_after(const Books& books, const Deal& deal, double position, const RestOfBook& rest) {
    return position * deal.price + books.account.funds + rest.value - deal.commission;
}

std::optional<WalletError> unaffordable(const Books& books, const Execution& order, double position,
                                        const Deal& deal, const RestOfBook& rest) {
    if (!is_price(deal.price)) return WalletError::non_positive_price;
    const double traded = order.target - position;
    const double cost = traded * deal.price + deal.commission;
    if (traded > 0.0 && books.lacks_cash(cost)) return WalletError::insufficient_funds;
    const double gross = std::fabs(order.target) * deal.price;
    if (std::fabs(order.target) > std::fabs(position) &&
        books.exceeds_ceiling(gross, equity_after(books, deal, position, rest), rest.gross)) {
        return WalletError::exposure_limit;
    }
    if (!std::isfinite(books.account.funds - cost)) return WalletError::non_finite_quantity;
    return std::nullopt;
}

void move_position(Account& account, const Execution& order, double position, double traded) {
    const double moved = position + traded;
    if (std::fabs(moved) <= kFlat) {
        account.positions.erase(order.symbol);
        account.protective.erase(order.symbol);
        return;
    }
    account.positions[order.symbol] = moved;
    Protective* legs = account.protective.find(order.symbol);
    const bool has_turned = position * moved < 0.0;
    if (!legs || !has_turned) return;
    legs->keep_for_new_side(moved > 0.0, order.id, account.bars.find(order.symbol)->close_before);
    if (legs->is_empty()) account.protective.erase(order.symbol);
}

struct Fitted {
    double target;
    std::optional<WalletError> error;  // why it is not what was asked for
};

// One step of fitting: the target that the account could carry at the costs of the order as it is.
Fitted shrunk(const Books& books, const Execution& order, const RestOfBook& rest) {
    const double position = books.account.position(order.symbol);
    const double traded = order.target - position;
    const Deal deal = priced(books, order, traded);
    if (!is_price(deal.price)) {
        // The bar is too thin for the order. A short that was to grow is not bought back for that.
        const bool is_held_side = position * order.target > 0.0;
        return {is_held_side ? position : 0.0, WalletError::non_positive_price};
    }

    Fitted fitted{order.target, {}};
    const double cost = traded * deal.price + deal.commission;
    if (traded > 0.0 && books.lacks_cash(cost)) {
        // Only what is traded shrinks. Scaling the whole target would sell from a position that was to grow.
        const double bought = traded * std::clamp(books.account.funds / cost, 0.0, 1.0);
        fitted = {position + bought, WalletError::insufficient_funds};
        if (fitted.target * order.target < 0.0) fitted.target = 0.0;
    }

    const double gross = deal.price * std::fabs(order.target);
    const double equity = equity_after(books, deal, position, rest);
    if (std::fabs(order.target) > std::fabs(position) && books.exceeds_ceiling(gross, equity, rest.gross)) {
        const double room = books.settings.exposure_ceiling() * equity - rest.gross;
        const double carried = order.target * std::clamp(room / gross, 0.0, 1.0);
        if (!fitted.error) return {carried, WalletError::exposure_limit};
        // A lack of cash never turns a purchase into a sale.
        fitted.target = std::max(position, std::min(carried, fitted.target));
    }
    return fitted;
}

// One or two steps are enough unless the order is so large for its bar that its own slippage decides.
constexpr int kFittingSteps = 64;

// Shrinks the order until the account can carry it with its costs, which depend on its size.
Fitted fit_to_account(const Books& books, Execution order, const RestOfBook& rest) {
    const double position = books.account.position(order.symbol);
    const bool only_sells = order.target <= position && std::fabs(order.target) <= std::fabs(position);
    std::optional<WalletError> error;
    for (int step = 0; step < kFittingSteps && order.target != 0.0 && !only_sells; ++step) {
        const Fitted next = shrunk(books, order, rest);
        if (!next.error) break;
        const bool has_settled = std::fabs(order.target - next.target) <= tolerance(order.target);
        order.target = next.target;
        error = next.error;
        if (has_settled) break;
    }
    return {order.target, error};
}

}  // namespace

RestOfBook rest_beside(const Account& account, const Execution& order, Mark mark) {
    const bool grows = std::fabs(order.target) > std::fabs(account.position(order.symbol));
    return grows ? account.rest_of_book(order.symbol, mark) : RestOfBook();
}

std::expected<std::optional<Order>, WalletError> fill_at(Books& books, Execution order, const RestOfBook& rest,
                                                         double requested) {
    // A remainder that counts as flat is traded too. Left behind, it would leave the books without a fill.
    if (std::fabs(order.target) <= kFlat) order.target = 0.0;
    const double position = books.account.position(order.symbol);
    const double traded = order.target - position;
    if (std::fabs(traded) <= kFlat) return std::nullopt;
    if (const auto error = untradable(books, order, traded)) return std::unexpected(*error);
    const Deal deal = priced(books, order, traded);
    if (const auto error = unaffordable(books, order, position, deal, rest)) return std::unexpected(*error);

    books.account.funds -= traded * deal.price + deal.commission;
    move_position(books.account, order, position, traded);
    const double units = std::fabs(traded);
    const Order filled{order.symbol,    traded > 0.0 ? Side::buy : Side::sell,
                       units,           deal.price,
                       order.kind,      order.id,
                       deal.commission, std::fmax(std::fabs(requested - position), units)};
    books.log.add(filled);
    return filled;
}

void execute(Books& books, Execution order, Mark mark, bool is_fitted, std::vector<Order>& filled) {
    const auto log_refusal = [&](WalletError error) {
        books.log.add(Rejection{order.id, order.symbol, error, order.kind});
    };
    // Without a price a share of the account is no units, which must not pass for nothing to do.
    if (is_fitted && !is_price(order.price)) return log_refusal(WalletError::non_positive_price);

    const double position = books.account.position(order.symbol), requested = order.target;
    const RestOfBook rest = rest_beside(books.account, order, mark);
    std::optional<WalletError> shortfall;
    // Without a number for the rest there is nothing to fit to, and what grows is refused.
    if (is_fitted && !std::isnan(rest.gross)) {
        const Fitted fitted = fit_to_account(books, order, rest);
        order.target = fitted.target;
        shortfall = fitted.error;
    }

    const auto outcome = fill_at(books, order, rest, requested);
    if (!outcome) {
        log_refusal(outcome.error());
    } else if (*outcome) {
        filled.push_back(**outcome);
    } else if (shortfall && std::fabs(requested - position) > kFlat) {
        log_refusal(*shortfall);
    }
}

}  // namespace torvex
