#include "backtest/drive.h"

#include <algorithm>
#include <ranges>

#include "base/long_series.h"

namespace torvex {
namespace {

// The bar of each symbol. The account has been shown what else there is.
std::span<const SymbolBar> observed(const Snapshot& bar, Wallet& account, SymbolBars& bars) {
    return bars.of(bar, [&](const Symbol& symbol, const Atom& atom) { account.observe(symbol, atom); });
}

// Quiet bars are read in rows of candles, but the last of them and the next as they are. They lie elsewhere in memory, and are
// to be on their way by then.
void fetch(const Snapshot& bar) { __builtin_prefetch(bar.entries().data()); }

class Run {
public:
    Run(Strategy& strategy, Wallet& account, std::size_t bars, const DriveOptions& options)
        : strategy_(strategy), account_(account), bars_(bars), options_(options) {
        if (outbox_ && !options.trades) outbox_->only_watch();
        report_.initial_equity = account.equity();
        report_.slippage_cost = -account.slippage_cost();
        report_.carry_coverage = account.carry_coverage();
        report_.equity_curve = room_for<double>(bars);
    }

    void take(const BarsAhead& bars) {
        report(feed(strategy_, account_, bars, symbol_bars_));
        take_rejections();
        book(account_.poll_fills());
        has_bar_ = strategy_.update(bars);
        if (bar_number() == 0 && options_.on_start) options_.on_start(strategy_);
        if (!report_.ruin_bar) let_trade(bar_number() + 1 == bars_);
        const double equity = account_.equity();
        if (options_.trades && !report_.ruin_bar && equity <= 0.0) ruin();
        report_.equity_curve.push_back(report_.ruin_bar ? 0.0 : equity);
    }

    // Quiet bars behind one that was taken pass by together, as long as they do nothing but move prices. The last that is
    // known is taken by itself, because a run may be asked for more at its end. Gives the next bar.
    BarsAhead pass(const BarsAhead& bars, BarSource& source) {
        const std::size_t known = bars.size() - std::min<std::size_t>(bars.size(), 2);
        const std::size_t quiet = report_.ruin_bar ? 0 : std::min(strategy_.quiet_bars(), known);
        const bool guards = options_.trades && quiet > 0 && strategy_.guards();
        if (quiet > 0) std::ranges::for_each(bars.subspan(quiet, 2), fetch);
        std::size_t passed = 0;
        for (BarsAhead left = bars.next().first(quiet); !left.empty();) {
            const std::uint64_t first = bar_number();
            const bool is_to_trade =
                guards ? strategy_.pass_guarded(left, account_, report_.equity_curve) : pass(left);
            const std::size_t now = bar_number() - first;
            passed += now;
            // In between a strategy only guards what it holds, but owners may trade.
            const bool needs_prices = now == 0 || now == left.size() || (owners_ && is_to_trade);
            if (passed > 0 && needs_prices) catch_up(bars[passed]);
            if (now == 0) break;
            if (is_to_trade) let_trade_on_last();
            left = left.from(now);
        }
        return source.next_after(passed);
    }

    // Between two bars, on an account that has prices already.
    void rebalance_at_once() {
        trade(true);
        if (owners_) owners_->begin_closeout();
        // What is held at a target goes straight there, in place of what the strategy has just ordered.
        for (const auto& [symbol, units] : options_.closeout.targets) {
            if (account_.price(symbol)) account_.set_position({symbol, units});
        }
        book(account_.settle_pending());
        book(account_.poll_fills());
        take_rejections();
        stay();
    }

    // The last bar is not over yet. What the run is asked for at its end belongs to it, and so does what an account
    // that fills at once has left to tell.
    void close_out() {
        const bool has_bars = !report_.equity_curve.empty();
        if (has_bars) report_.equity_curve.pop_back();
        const Closeout& closeout = options_.closeout;
        const bool is_asked = !closeout.is_none() && !report_.ruin_bar;
        if (is_asked && owners_) owners_->begin_closeout();
        if (is_asked) follow(closeout);
        book(account_.poll_fills());
        if (is_asked && owners_) owners_->close_out(closeout.flattens);
        take_rejections();
        if (is_asked) stay();
        if (has_bars) report_.equity_curve.push_back(report_.ruin_bar ? 0.0 : account_.equity());
    }

    RunReport finish() {
        if (owners_) date(report_.attribution.emplace(owners_->take_attribution()));
        if (const std::optional<CarryCoverage> all = account_.carry_coverage()) {
            const CarryCoverage before = *report_.carry_coverage;
            report_.carry_coverage = {all->wanted - before.wanted, all->seen - before.seen};
        }
        report_.slippage_cost += account_.slippage_cost();
        return std::move(report_);
    }

private:
    // Gives whether all of some quiet bars have passed.
    bool pass(const BarsAhead& quiet) {
        const std::uint64_t first = bar_number();
        account_.add_worth_after(quiet, report_.equity_curve);
        const std::size_t passed = bar_number() - first;
        strategy_.pass(quiet.first(passed));
        return passed == quiet.size();
    }

    // After the last of some quiet bars the account is as if it had been fed all. What guards a position was ordered on that
    // bar already, and has to wait for the next.
    void catch_up(const Snapshot& bar) {
        SteppedBars& steps = *account_.stepped_bars();
        steps.open_bar(observed(bar, account_, symbol_bars_));
        steps.finish_bar({});
    }

    std::uint64_t bar_number() const { return report_.equity_curve.size(); }

    void book(const std::vector<Fill>& fills) {
        for (const Fill& fill : fills) strategy_.on_fill(fill);
        report(fills);
    }
    // Where the orders of owners all but cancel out, there is an answer and no trade.
    void report(const std::vector<Fill>& fills) {
        for (const Fill& fill : fills) {
            if (fill.units > 0.0) report_.fills.emplace_back(bar_number(), fill);
        }
    }
    // An account on which the run only watches refuses whatever it is asked for. That is for the strategy alone.
    void take_rejections(bool are_told = true) {
        const auto tell = [&](Rejection& rejection) {
            if (are_told) report_.rejections.push_back({bar_number(), std::move(rejection)});
        };
        for (Rejection& rejection : account_.take_rejections()) {
            strategy_.on_reject(rejection);
            if (!owners_) tell(rejection);
        }
        if (!owners_) return;
        for (Rejection& rejection : owners_->take_rejections()) tell(rejection);
    }
    // The portfolio had ended its bar already when a ruin or a closeout filled.
    void date(Attribution& children) const {
        const std::uint64_t last = std::max<std::uint64_t>(bar_number(), 1) - 1;
        for (ChildFill& fill : children.fills) {
            // What its children trade with each other after a ruin does belong to the next bar.
            if (report_.ruin_bar && fill.bar == *report_.ruin_bar + 1 && !fill.crossed) --fill.bar;
            fill.bar = std::min(fill.bar, last);
        }
        if (!report_.ruin_bar) return;
        std::fill(children.equity.begin() + *report_.ruin_bar * children.names.size(), children.equity.end(),
                  0.0);
    }
    void let_trade(bool is_last) {
        if (!strategy_.is_ready() || !(options_.trades || (outbox_ && outbox_->has_to_leave()))) return;
        trade(is_last);
        take_rejections(options_.trades);
    }
    // On a bar that has passed, and is over once the strategy has traded.
    void let_trade_on_last() {
        const double worth = report_.equity_curve.back();
        report_.equity_curve.pop_back();
        let_trade(false);
        report_.equity_curve.push_back(worth);
    }
    // The closeout comes right after the last bar, and has the last word.
    void trade(bool is_last) {
        const auto is_settled_next = [this, is_last](const Symbol& symbol) {
            return is_last && options_.closeout.settles(symbol);
        };
        if (outbox_) outbox_->gather_orders({is_settled_next, owners_ != nullptr});
        if (is_last && options_.closeout.rebalances) {
            rebalance();
        } else if (has_bar_) {
            strategy_.trade(account_);
        }
        if (outbox_) outbox_->send_orders();
    }
    void rebalance() {
        const auto symbols = std::views::keys(options_.closeout.targets);
        const std::vector<Symbol> held_out(symbols.begin(), symbols.end());
        strategy_.force_rebalance(&held_out);
        strategy_.trade(account_);
        strategy_.force_rebalance(nullptr);
    }
    void follow(const Closeout& closeout) {
        if (closeout.flattens) book(account_.flatten());
        for (const auto& [symbol, units] : closeout.targets) book(account_.settle_position(symbol, units));
    }
    // A strategy that wanted out on the last bar would leave later what the run was told to hold.
    void stay() {
        for (const auto& [symbol, units] : options_.closeout.targets) {
            if (units != 0.0) strategy_.stay(symbol);
        }
    }
    void ruin() {
        if (owners_) owners_->begin_closeout();
        book(account_.flatten());
        take_rejections();
        report_.ruin_bar = bar_number();
    }

    Strategy& strategy_;
    Wallet& account_;
    const std::size_t bars_;
    const DriveOptions& options_;
    PositionOwners* const owners_ = strategy_.owners();
    Outbox* const outbox_ = account_.outbox();
    SymbolBars symbol_bars_;
    bool has_bar_ = false;  // the strategy, on the current one
    RunReport report_;
};

}  // namespace

// Owners pay for what they hold before they are given more, and guard what they hold once they were. The sizes of their
// orders go by what is theirs at the open.
std::vector<Fill> feed(Strategy& strategy, Wallet& account, const BarsAhead& ahead, SymbolBars& bars) {
    const std::span<const SymbolBar> observed = torvex::observed(ahead.now(), account, bars);
    const auto tell = [&](const std::vector<Fill>& fills) {
        for (const Fill& fill : fills) strategy.on_fill(fill);
    };
    PositionOwners* owners = strategy.owners();
    SteppedBars* steps = owners ? account.stepped_bars() : nullptr;
    if (!steps) {
        if (!account.outbox()) strategy.open(ahead, account);
        std::vector<Fill> fills = account.advance(observed);
        tell(fills);
        return fills;
    }
    owners->on_charges(steps->open_bar(observed));
    std::vector<Fill> fills = steps->fill_orders(owners->targets_at_open(ahead, account));
    tell(fills);
    const std::vector<Fill> later = steps->finish_bar(owners->guarded_holdings());
    tell(later);
    fills.insert(fills.end(), later.begin(), later.end());
    return fills;
}

RunReport drive(Strategy& strategy, BarSource& bars, Wallet& account, const DriveOptions& options) {
    Run run(strategy, account, bars.size(), options);
    if (options.closeout.rebalances && bars.size() == 0) run.rebalance_at_once();
    Cadences own;
    Cadences& cadences = options.cadences ? *options.cadences : own;
    const bool orders_wait = !account.outbox();  // for bars
    const auto look_at = [&](const BarsAhead& next) {
        const BarsAhead traded = cadences.look_at(next);
        return orders_wait ? traded.with(cadences) : traded;
    };
    for (BarsAhead ahead = look_at(bars.next()); !ahead.empty(); ahead = look_at(run.pass(ahead, bars))) {
        if (options.stop && options.stop->load(std::memory_order_relaxed)) throw Stopped("interrupted");
        run.take(ahead);
    }
    run.close_out();
    if (options.on_end) options.on_end(strategy);
    return run.finish();
}

}  // namespace torvex
