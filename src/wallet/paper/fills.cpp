#include "wallet/paper/fills.h"

#include <algorithm>

#include "wallet/fitting.h"
#include "wallet/opening.h"

namespace torvex {
namespace {

Deal priced(const Desk& desk, const Execution& order, double traded) {
    const Candle& bar = desk.account.bars.find(order.symbol)->bar;
    return Deal::of(desk.costs_of(order.symbol), order.price, traded, order.kind, bar);
}

std::optional<WalletError> untradable(const Desk& desk, const Execution& order, double traded) {
    if (!std::isfinite(traded)) return WalletError::non_finite_quantity;
    const Quote* quote = desk.account.bars.find(order.symbol);
    if (!quote) return WalletError::no_price;
    if (!is_price(order.price)) return WalletError::non_positive_price;
    return spans(quote->bar, order.price) ? std::nullopt : std::optional(WalletError::price_outside_candle);
}

// What a deal does to the account.
struct Outcome {
    double position;  // of the symbol, by all owners
    double gross;     // its value
    double equity;
    bool grows;
};

Outcome outcome_of(const Desk& desk, const Execution& order, const Deal& deal, const OtherPositions& rest) {
    const double before = desk.account.position(order.symbol), after = before + (order.target - order.held);
    const double equity = before * deal.price + desk.account.funds + rest.value - deal.commission;
    // A position that only changes its side is as large as before, whatever the roundings. But another order may have
    // taken the room that it left on its way.
    const double growth = std::fabs(after) - std::fabs(before);
    const bool grows = growth > 0.0 && !is_flat(growth, before), has_turned = before * after < 0.0;
    return {after, std::fabs(after) * deal.price, equity, grows || (has_turned && rest.have_grown)};
}

std::optional<WalletError> unaffordable(const Desk& desk, const Execution& order, const Deal& deal,
                                        const OtherPositions& rest) {
    if (!is_price(deal.price)) return WalletError::non_positive_price;
    const double traded = order.target - order.held;
    const double cost = traded * deal.price + deal.commission;
    if (!std::isfinite(desk.account.funds - cost)) return WalletError::non_finite_quantity;
    if (order.is_carried || order.only_shrinks()) return std::nullopt;
    if (traded > 0.0 && desk.ceiling().lacks_cash(cost, desk.account.funds))
        return WalletError::insufficient_funds;
    const Outcome outcome = outcome_of(desk, order, deal, rest);
    const bool exceeds = outcome.grows && desk.ceiling().is_exceeded(outcome.gross, outcome.equity, rest.gross);
    return exceeds ? std::optional(WalletError::exposure_limit) : std::nullopt;
}

void book(Desk& desk, const Fill& fill, std::vector<Fill>& filled) {
    Account& account = desk.account;
    const Guarded before = desk.guarded(fill.symbol);
    if (const std::optional<Fill> told = desk.book(fill)) filled.push_back(*told);
    ProtectiveOrders* legs = account.protective.find(fill.symbol);
    if (!legs) return;
    drop_ended(*legs, fill.id, before, desk.guarded(fill.symbol), account.price(fill.symbol, Mark::before));
    if (legs->is_empty()) account.protective.erase(fill.symbol);
}

// The order as far as the account can carry it.
Fitted fit_to_account(const Desk& desk, Execution order, const OtherPositions& rest) {
    return fit_order(order.held, order.target, order.keeps_held, [&](double target) -> std::optional<Limits> {
        order.target = target;
        const Deal deal = priced(desk, order, target - order.held);
        if (!is_price(deal.price)) return std::nullopt;
        Limits limits{deal, desk.ceiling(), desk.account.funds, {}};
        const Outcome outcome = outcome_of(desk, order, deal, rest);
        if (outcome.grows && desk.ceiling().is_exceeded(outcome.gross, outcome.equity, rest.gross)) {
            // What others hold of the symbol takes its part of the room, or adds to it from the other side.
            const double others = outcome.position - target;
            const double taken = std::copysign(others, others * target) * deal.price;
            limits.room = desk.settings.exposure_ceiling() * outcome.equity - rest.gross - taken;
        }
        return limits;
    });
}

}  // namespace

std::expected<bool, WalletError> fill_at(Desk& desk, Execution&& order, Exposure& exposure, double requested,
                                         std::vector<Fill>& filled) {
    // A remainder that counts as flat is traded too. Left behind, it would leave the books without a fill.
    if (is_flat(order.target, order.held)) order.target = 0.0;
    const double traded = order.target - order.held;
    if (is_flat(traded, order.held)) return false;
    if (const auto error = untradable(desk, order, traded)) return std::unexpected(*error);
    const Deal deal = priced(desk, order, traded);
    const OtherPositions rest = exposure.beside(order.symbol);
    if (const auto error = unaffordable(desk, order, deal, rest)) return std::unexpected(*error);

    const double units = std::fabs(traded);
    const Fill fill{order.symbol,    traded > 0.0 ? Side::buy : Side::sell,
                    units,           deal.price,
                    order.kind,      order.id,
                    deal.commission, std::fmax(std::fabs(requested - order.held), units)};
    desk.slippage_cost += traded * (deal.price - order.price);
    book(desk, fill, filled);
    exposure.moved(order.symbol, rest);
    desk.log.add(fill);
    return true;
}

void execute(Desk& desk, Execution&& order, Exposure& exposure, bool is_fitted, std::vector<Fill>& filled) {
    const auto log_refusal = [&](WalletError error) {
        desk.log.add(Rejection{order.id, order.symbol, error, order.kind});
    };
    // Without a price a share of the account is no units, which must not pass for nothing to do.
    if (is_fitted && !is_price(order.price)) return log_refusal(WalletError::non_positive_price);

    const double requested = order.target;
    std::optional<WalletError> shortfall;
    if (is_fitted) {
        const Fitted fitted = fit_to_account(desk, order, exposure.beside(order.symbol));
        order.target = fitted.target;
        shortfall = fitted.error;
    }

    const auto has_traded = fill_at(desk, std::move(order), exposure, requested, filled);
    if (!has_traded) return log_refusal(has_traded.error());
    if (!*has_traded && shortfall && !is_flat(requested - order.held)) log_refusal(*shortfall);
}

}  // namespace torvex
