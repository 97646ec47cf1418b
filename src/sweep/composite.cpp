#include "sweep/composite.h"

#include <algorithm>

#include "wallet/costs/deal.h"

namespace torvex {
namespace {

// The last bar of a symbol before another one. What is held was bought on one of them.
const Candle& bar_before(std::span<const Snapshot> bars, std::uint64_t bar, const Symbol& symbol) {
    const Candle* last = nullptr;
    while (!last) last = bars[--bar].bar_of(symbol);
    return *last;
}

// From what an account holds to its share of what a run holds.
struct Change {
    Symbol symbol;
    double held, leading;
    const Candle& bar;
    const TradingCosts& costs;

    Deal deal(double share) const {
        return Deal::of(costs, bar.close, share * leading - held, OrderKind::market, bar);
    }
    double cost(double share) const {
        const double traded = share * leading - held;
        if (is_flat(traded, held)) return 0.0;
        const auto [price, commission] = deal(share);
        return traded * (price - bar.close) + commission;
    }
};

}  // namespace

Stretch::Stretch(const RunSlice& slice)
    : first_bar(slice.first_bar),
      initial_equity(slice.initial_equity),
      equity(slice.equity.begin(), slice.equity.end()),
      fills(slice.fills.begin(), slice.fills.end()),
      held(slice.positions.held()) {}

Composite::Composite(const Market& market, const AccountSettings& account)
    : market_(market),
      costs_(account.costs_on(market)),
      report_{.equity_curve = {}, .initial_equity = account.cash},
      worth_(account.cash) {}

void Composite::follow(const Stretch& run) {
    // Nobody trades on the bars of a gap, so nothing is held there.
    if (run.first_bar > next_bar_) turn_to({}, 0.0);
    next_bar_ = run.first_bar;
    Holdings leading;
    for (const auto& [symbol, units] : run.held) leading[symbol].units = units;
    const double share = turn_to(leading, run.initial_equity);

    Follower account(market_, costs_, share, run.equity, run.fills, run.first_bar);
    for (; account.next(); ++next_bar_) {
        for (auto [bar, fill] : account.fills()) {
            Held& position = leading[fill.symbol];
            position.move(fill.signed_units());
            fill.price = price_of_share(fill, account.share(), *costs_.find(fill.symbol), market_.bars()[bar]);
            trade(fill, account.share() * position.units);
        }
        worth_ = account.worth();
        if (worth_ == 0.0 && !report_.ruin_bar) report_.ruin_bar = report_.equity_curve.size();
        report_.equity_curve.push_back(worth_);
    }
}

// Trades at the last closes until the account holds its share of a run, and gives that share.
double Composite::turn_to(const Holdings& leading, double equity) {
    std::vector<Change> changes;
    const auto change = [&](const Symbol& symbol, double held, double to) {
        changes.push_back(
            {symbol, held, to, bar_before(market_.bars(), next_bar_, symbol), *costs_.find(symbol)});
    };
    for (const auto& [symbol, position] : held_) {
        const Held* to = leading.find(symbol);
        change(symbol, position.units, to ? to->units : 0.0);
    }
    for (const auto& [symbol, to] : leading) {
        if (!held_.find(symbol)) change(symbol, 0.0, to.units);
    }

    // What the costs take can't be held, which makes them smaller again: each step comes closer by their share.
    const double before = worth_;
    double share = share_of_run(before, equity);
    for (int step = 0; step < 16; ++step) {
        worth_ = before;
        for (const Change& change : changes) worth_ -= change.cost(share);
        worth_ = std::max(worth_, 0.0);
        share = share_of_run(worth_, equity);
    }
    for (const Change& change : changes) {
        trade({change.symbol, Side::buy, 1.0, change.deal(share).price, OrderKind::market, {}, 0.0, 1.0},
              share * change.leading);
    }
    return share;
}

// Like a fill, but as much of it as it takes to hold so many units.
void Composite::trade(Fill fill, double target) {
    Held& position = held_[fill.symbol];
    const double traded = target - position.units;
    if (!is_flat(traded, position.units)) {
        fill.side = traded > 0.0 ? Side::buy : Side::sell;
        fill.requested_units *= std::fabs(traded) / fill.units;
        fill.units = std::fabs(traded);
        fill.commission = costs_.find(fill.symbol)->commission.commission(fill.units * fill.price, fill.units);
        report_.fills.push_back({report_.equity_curve.size(), fill});
        position.move(traded);
    }
    if (position.units == 0.0) held_.erase(fill.symbol);
}

}  // namespace torvex
