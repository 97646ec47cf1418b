#include "sweep/follower.h"

#include <algorithm>

#include "wallet/costs/deal.h"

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

// A run that holds nothing.
RunSlice nothing_from(std::uint64_t bar) { return {.equity = {}, .initial_equity = 0.0, .first_bar = bar}; }

// The price at which an account trades its share of a fill, on the same bar: the larger an order, the further it slips.
double price_of_share(const Fill& fill, double share, const TradingCosts& costs, const Snapshot& bar) {
    // All other models slip by the same share of the price, whatever the size.
    if (!std::holds_alternative<VolumeParticipationSlippage>(costs.slippage)) return fill.price;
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
      ceiling_(account.paper.exposure_ceiling()),
      cash_(account.cash),
      report_{.equity_curve = {}, .initial_equity = account.cash} {}

double Follower::value(double cash, Held Line::*held) const {
    for (const auto& [symbol, line] : lines_) cash += (line.*held).units * line.price;
    return cash;
}

void Follower::note_share() {
    double of_run = 0.0, own = 0.0;
    for (const auto& [symbol, line] : lines_) {
        of_run += std::fabs(line.run.units) * line.price;
        own += std::fabs(line.own.units) * line.price;
    }
    share_ = of_run > 0.0 ? own / of_run : 0.0;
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

void Follower::begin_with(const RunSlice& run) {
    cash_ = report_.initial_equity;
    report_.equity_curve.clear();
    report_.fills.clear();
    report_.ruin_bar.reset();
    for (auto& [symbol, line] : lines_) line.own = {};
    read_positions(run);
    const double whole = share_of_run(cash_, run.initial_equity);
    share_ = fitted({whole, whole}, cash_, run.initial_equity).allowed;
    for (auto& [symbol, line] : lines_) line.own.units = share_ * line.run.units;
    cash_ -= value(0.0, &Line::own);
}

// What the account holds already it may keep, as far as its share of the run goes.
double Follower::Target::of(const Line& line) const {
    const auto [least, most] = std::minmax({allowed * line.run.units, whole * line.run.units});
    return std::clamp(line.own.units, least, most);
}

// The share of a run that an account may take over which is worth so much, where `target` was the last guess.
Follower::Target Follower::fitted(const Target& target, double worth, double equity) const {
    const double whole = share_of_run(worth, equity);
    double room = ceiling_ * std::max(worth, 0.0), growing = 0.0;
    for (const auto& [symbol, line] : lines_) {
        const double held = std::fabs(target.of(line)), taken = std::fabs(target.allowed * line.run.units);
        if (held > taken) {
            room -= held * line.price;
        } else {
            growing += std::fabs(line.run.units) * line.price;
        }
    }
    const double most = growing > 0.0 ? std::max(room, 0.0) / growing : target.allowed;
    return {whole, std::min(whole, most)};
}

Follower::Trade Follower::priced(const Symbol& symbol, const Line& line, double units) const {
    if (is_flat(units, line.own.units)) return {0.0, line.price, 0.0};
    const Candle& bar = bar_before(market_.bars(), next_bar_, symbol);
    const auto [price, commission] = Deal::of(*costs_.find(symbol), line.price, units, OrderKind::market, bar);
    return {units, price, commission};
}

void Follower::move_to(const RunSlice& run) {
    read_positions(run);
    // What the costs take can't be held, which makes them smaller again: each step comes closer by their share.
    const double before = worth(), whole = share_of_run(before, run.initial_equity);
    Target target{whole, whole};
    const auto trade_in = [&](const Symbol& symbol, const Line& line) {
        return priced(symbol, line, target.of(line) - line.own.units);
    };
    for (int step = 0; step < 16; ++step) {
        double after = before;
        for (const auto& [symbol, line] : lines_) {
            const Trade trade = trade_in(symbol, line);
            after -= trade.units * (trade.price - line.price) + trade.commission;
        }
        target = fitted(target, after, run.initial_equity);
    }
    for (const auto& [symbol, line] : lines_) {
        book({symbol, Side::buy, 1.0, 0.0, OrderKind::market, {}, 0.0, 1.0}, trade_in(symbol, line));
    }
    note_share();
}

void Follower::turn_to(const RunSlice& run) {
    // Nobody trades on the bars of a gap, so nothing is held there.
    if (run.first_bar > next_bar_) move_to(nothing_from(next_bar_));
    move_to(run);
}

// --- along a run --------------------------------------------------------------------------------------------

void Follower::follow(const RunSlice& run) {
    auto fill = run.fills.begin();
    for (const double equity : run.equity) {
        if (report_.ruin_bar) {
            report_.equity_curve.push_back(0.0);
            continue;
        }
        const auto first = fill;
        for (; fill != run.fills.end() && fill->bar <= next_bar_; ++fill) copy(*fill);
        end_bar(equity);
        if (fill != first) note_share();
    }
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
    Trade trade{0.0, fill.price, 0.0};
    for (int step = 0; step < 2; ++step) {  // the second knows what the costs take
        const double after = before - trade.units * (trade.price - fill.price) - trade.commission;
        const double units = share_of_run(after, equity) * line.run.units - line.own.units;
        if (is_flat(units, line.own.units) || units * fill.signed_units() < 0.0) return;
        trade.units = units;
        trade.price = price_of_share(fill, std::fabs(units) / fill.units, costs, market_.bars()[of_run.bar]);
        trade.commission = costs.commission.commission(std::fabs(units) * trade.price, std::fabs(units));
    }
    book(fill, trade);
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
    double of_run = cash_of_run_, worth = cash_;
    for (auto& [symbol, line] : lines_) {
        if (line.run.units == 0.0 && line.own.units == 0.0) continue;
        const Candle* candle = bar.bar_of(symbol);
        if (candle && std::isfinite(candle->close)) line.price = candle->close;
        of_run += line.run.units * line.price;
        worth += line.own.units * line.price;
    }
    // What neither prices nor fills explain is what holding has cost.
    if (equity_of_run > 0.0) {
        const double charged = of_run - equity_of_run;
        cash_of_run_ -= charged;
        cash_ -= share_ * charged;
        worth -= share_ * charged;
    }
    if (worth <= 0.0) {
        move_to(nothing_from(next_bar_));
        report_.ruin_bar = report_.equity_curve.size();
    }
    report_.equity_curve.push_back(std::max(worth, 0.0));
}

// --- somebody who begins there ------------------------------------------------------------------------------

bool Follower::differs_from(const RunSlice& run) const {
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
    const RunReport& report = account_.report();
    if (!account_.differs_from(window)) {
        window.scale = report.initial_equity / window.initial_equity;
        return window;
    }
    account_.follow(window);
    window.positions.scale(account_.share());
    window.positions.restart(0);
    return {.equity = report.equity_curve,
            .initial_equity = report.initial_equity,
            .ruin_bar = window.ruin_bar ? window.ruin_bar : report.ruin_bar,
            .fills = report.fills,
            .positions = std::move(window.positions)};
}

}  // namespace torvex
