#include "sweep/follower.h"

#include <algorithm>

#include "wallet/costs/deal.h"
#include "wallet/paper/elapsed.h"

namespace torvex {
namespace {

// How much of a run's positions an account can hold that is worth so much.
double share_of_run(double worth, double equity) { return equity > 0.0 ? std::max(worth, 0.0) / equity : 0.0; }

// The last bar of a symbol before another one. What is held was bought on one of them.
const Candle& bar_before(std::span<const Snapshot> bars, std::uint64_t bar, const Symbol& symbol) {
    static const Candle none{};
    while (bar > 0) {
        const Candle* candle = bars[--bar].bar_of(symbol);
        if (candle && std::isfinite(candle->close)) return *candle;
    }
    return none;
}

std::optional<Timestamp> time_of(const Snapshot& bar) {
    std::optional<Timestamp> latest;
    bar.each_symbol([&](const Symbol&, const Atom& atom) { latest = std::max(latest, atom.time); });
    return latest;
}

// A run that holds nothing.
RunSlice nothing_from(std::uint64_t bar) { return {.equity = {}, .initial_equity = 0.0, .first_bar = bar}; }

// The price at which an account trades its share of a fill, on the same bar: the larger an order, the further it slips.
double price_of_share(const Fill& fill, double share, const TradingCosts& costs, const Snapshot& bar) {
    if (std::holds_alternative<NoSlippage>(costs.slippage)) return fill.price;
    const Candle* candle = bar.bar_of(fill.symbol);
    if (!candle) return fill.price;
    const auto slipped = [&](double units) {
        return costs.slippage.adjust(1.0, units, fill.side, fill.kind, *candle);
    };
    const double before = slipped(fill.units);
    return before > 0.0 ? fill.price * (std::max(slipped(share * fill.units), 0.0) / before) : fill.price;
}

}  // namespace

Follower::Follower(const Market& market, const AccountSettings& account)
    : market_(market),
      costs_(account.costs_on(market)),
      settings_(account.paper),
      cash_(account.cash),
      report_{.equity_curve = {}, .initial_equity = account.cash} {}

double Follower::value(double cash, Held Line::*held) const {
    for (const auto& [symbol, line] : lines_) cash += (line.*held).units * line.price;
    return cash;
}

// --- from one run to another --------------------------------------------------------------------------------

void Follower::read_positions(const RunSlice& run) {
    for (auto& [symbol, line] : lines_) line.run = {};
    for (const auto& [symbol, units] : run.positions.held()) {
        Line& line = lines_[symbol];
        line.run.units = units;
        line.price = bar_before(market_.bars(), run.first_bar, symbol).close;
    }
    cash_of_run_ = run.initial_equity - value(0.0, &Line::run);
    next_bar_ = run.first_bar;
}

// As large a share as his own limits allow who is worth so much.
double Follower::share_to_take(double worth, const RunSlice& run) const {
    double gross = 0.0;
    for (const auto& [symbol, line] : lines_) gross += std::fabs(line.run.units) * line.price;
    return share_of_run(worth, std::max(run.initial_equity, gross / settings_.exposure_ceiling()));
}

void Follower::begin_with(const RunSlice& run) {
    cash_ = report_.initial_equity;
    report_.equity_curve.clear();
    report_.fills.clear();
    report_.ruin_bar.reset();
    read_positions(run);
    share_ = share_to_take(cash_, run);
    for (auto& [symbol, line] : lines_) line.own = {share_ * line.run.units};
    cash_ -= value(0.0, &Line::own);
}

void Follower::move_to(const RunSlice& run) {
    read_positions(run);
    const auto trade_in = [&](const Symbol& symbol, const Line& line) -> Trade {
        const double units = share_ * line.run.units - line.own.units;
        if (is_flat(units, line.own.units)) return {};
        const Candle& bar = bar_before(market_.bars(), next_bar_, symbol);
        const auto [price, commission] =
            Deal::of(*costs_.find(symbol), line.price, units, OrderKind::market, bar);
        return {units, price, commission};
    };
    const double before = worth();
    share_ = share_to_take(before, run);
    double costs = 0.0;  // they can't be held
    for (const auto& [symbol, line] : lines_) costs += trade_in(symbol, line).cost(line.price);
    share_ = share_to_take(before - costs, run);
    for (const auto& [symbol, line] : lines_) {
        book({symbol, Side::buy, 1.0, 0.0, OrderKind::market, {}, 0.0, 1.0}, trade_in(symbol, line));
    }
}

void Follower::turn_to(const RunSlice& run) {
    // Nobody trades on the bars of a gap, so nothing is held there.
    if (run.first_bar > next_bar_) move_to(nothing_from(next_bar_));
    move_to(run);
}

// --- along a run --------------------------------------------------------------------------------------------

void Follower::follow(const RunSlice& run) {
    if (run.first_bar != next_bar_) turn_to(run);
    auto fill = run.fills.begin();
    for (const double equity : run.equity) {
        if (report_.ruin_bar) {
            report_.equity_curve.push_back(0.0);
            continue;
        }
        pay_interest();
        for (; fill != run.fills.end() && fill->bar <= next_bar_; ++fill) copy(*fill);
        end_bar(equity);
    }
}

// Each pays for what it has borrowed itself.
void Follower::pay_interest() {
    const bool has_borrowed = std::min(cash_, cash_of_run_) < 0.0;
    if (!has_borrowed || settings_.margin_rate == 0.0 || next_bar_ == 0) return;
    const std::span<const Snapshot> bars = market_.bars();
    const std::optional<Timestamp> before = time_of(bars[next_bar_ - 1]);
    const auto since = before ? std::optional(before->milliseconds) : std::nullopt;
    const double rate =
        settings_.margin_rate * years_between(since, time_of(bars[next_bar_]), settings_).value_or(0.0);
    for (double* cash : {&cash_, &cash_of_run_}) *cash += rate * std::min(*cash, 0.0);
}

// Trades its share of what the run has traded, and never the other way.
void Follower::copy(const BarFill& of_run) {
    const Fill& fill = of_run.fill;
    Line& line = lines_[fill.symbol];
    line.price = fill.price;
    line.run.move(fill.signed_units());
    cash_of_run_ -= fill.signed_units() * fill.price + fill.commission;

    const TradingCosts& costs = *costs_.find(fill.symbol);
    const double before = worth(), equity = value(cash_of_run_, &Line::run);
    const auto trade_for = [&](double worth) -> Trade {
        const double units = share_of_run(worth, equity) * line.run.units - line.own.units;
        if (is_flat(units, line.own.units) || units * fill.signed_units() < 0.0) return {};
        const double size = std::fabs(units);
        const double price = price_of_share(fill, size / fill.units, costs, market_.bars()[of_run.bar]);
        return {units, price, costs.commission.commission(size * price, size)};
    };
    const double cost = trade_for(before).cost(fill.price);  // it can't be held
    book(fill, trade_for(before - cost));
}

// Like a fill, but of other units.
void Follower::book(Fill fill, const Trade& trade) {
    if (trade.units == 0.0) return;
    const double units = std::fabs(trade.units);
    fill.side = trade.units > 0.0 ? Side::buy : Side::sell;
    fill.requested_units *= units / fill.units;
    fill.units = units;
    fill.price = trade.price;
    fill.commission = trade.commission;
    cash_ -= trade.units * trade.price + trade.commission;
    lines_[fill.symbol].own.move(trade.units);
    report_.fills.push_back({report_.equity_curve.size(), std::move(fill)});
}

void Follower::end_bar(double equity_of_run) {
    const Snapshot& bar = market_.bars()[next_bar_++];
    double of_run = cash_of_run_, gross_of_run = 0.0, gross = 0.0;
    for (auto& [symbol, line] : lines_) {
        if (line.run.units == 0.0 && line.own.units == 0.0) continue;
        const Candle* candle = bar.bar_of(symbol);
        if (candle) {
            const bool has_close = std::isfinite(candle->close);
            line.price = (has_close ? *candle : bar_before(market_.bars(), next_bar_ - 1, symbol)).close;
        }
        of_run += line.run.units * line.price;
        gross_of_run += std::fabs(line.run.units) * line.price;
        gross += std::fabs(line.own.units) * line.price;
    }
    // What nothing else explains is what holding has cost. It was paid before anything filled.
    if (equity_of_run > 0.0) {
        const double charged = of_run - equity_of_run;
        cash_of_run_ -= charged;
        cash_ -= share_ * charged;
    }
    share_ = gross_of_run > 0.0 ? gross / gross_of_run : 0.0;
    const double worth = this->worth();
    if (worth <= 0.0) {
        move_to(nothing_from(next_bar_));
        report_.ruin_bar = report_.equity_curve.size();
    }
    report_.equity_curve.push_back(std::max(worth, 0.0));
}

// --- somebody who begins there ------------------------------------------------------------------------------

bool Follower::would_differ_from(const RunSlice& run) const {
    const double whole = share_of_run(report_.initial_equity, run.initial_equity);
    if (share_ < whole * (1.0 - 1e-9)) return true;
    return std::ranges::any_of(run.fills, [&](const BarFill& of_run) {
        const Fill& fill = of_run.fill;
        const TradingCosts& costs = *costs_.find(fill.symbol);
        const double price = price_of_share(fill, whole, costs, market_.bars()[of_run.bar]);
        if (price != fill.price) return true;
        const double units = whole * fill.units, commission = whole * fill.commission;
        return std::fabs(costs.commission.commission(units * price, units) - commission) > 1e-9 * commission;
    });
}

RunSlice Beginner::follow(RunSlice window) {
    if (!(window.initial_equity > 0.0)) return window;
    account_.begin_with(window);
    // What earlier bars have earned tells nothing of these.
    window.positions.reprice([&](const Symbol& symbol) { return account_.price(symbol); });
    const RunReport& report = account_.report();
    if (!account_.would_differ_from(window)) {
        window.scale = report.initial_equity / window.initial_equity;
        return window;
    }
    window.positions.scale(account_.share());
    window.positions.restart(0);
    account_.follow(window);
    return {.equity = report.equity_curve,
            .initial_equity = report.initial_equity,
            .ruin_bar = window.ruin_bar ? window.ruin_bar : report.ruin_bar,
            .fills = report.fills,
            .positions = std::move(window.positions)};
}

}  // namespace torvex
