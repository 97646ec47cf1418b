#include "indicators/pair_spread.h"
#include "python/src/strategies/builders.h"
#include "python/src/strategies/run.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

using Builder = PairsBuilder;

Builder make(Arguments& arguments) {
    const auto left = arguments.take<Symbol>(), right = arguments.take<Symbol>();
    value_or_raise(Pairs::check_legs(left, right));
    return {left, right};
}

// Of two series, a chain must say which one it reads.
auto named(const auto& handle, std::string_view word) {
    if (is_unrooted(handle)) {
        raise(
            PyExc_ValueError,
            fill(
                "a pairs strategy privileges neither leg, so this {} has no series to read: it is candle-rooted "
                "and the bar carries both legs. Name the series on each leaf — `close(pick(\"BTC\"))` rather than "
                "`close()`. Calendar leaves need it too, even though they only read the bar's timestamp: "
                "`day_of_week(pick(\"BTC\"))` (either leg will do — they share the time).",
                word));
    }
    return rooted(handle);
}

template <Side which>
Builder side(const Builder& self, Arguments& arguments) {
    const auto entering = arguments.take<Shared<AnySignal>>();
    const auto leaving = arguments.take<std::optional<Shared<AnySignal>>>();
    Builder changed = copy_to_change(self);
    SideRules& rules = changed.rules.on(which);
    rules.enter = named(*entering, "signal");
    rules.exit = leaving ? named(**leaving, "signal") : constant_signal(false);
    return changed;
}
template <Side which, auto level>
Builder closed_at(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.rules.on(which).*level = named(*arguments.take<Shared<AnySource>>(), "source");
    return changed;
}
Builder position_sizing(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.rules.sizing = named(*arguments.take<Shared<AnySource>>(), "source");
    return changed;
}
Builder rebalance_on(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.rebalance = named(*arguments.take<Shared<AnySignal>>(), "signal");
    return changed;
}

std::string write(const Builder& self) {
    return fill("PairsStrategy(left='{}', right='{}')", self.left.str(), self.right.str());
}

}  // namespace

std::unique_ptr<Strategy> PairsBuilder::build(double equity) const {
    fate.use();
    const Joint<Book> book = book_over(equity);
    return std::make_unique<Pairs>(Scope{left, book}, Scope{right, book}, pair_spread(left, right), rules,
                                   rebalance);
}

template <>
const ClassRow& class_row<PairsBuilder>() {
    constexpr auto long_side = side<Side::buy>;
    constexpr auto long_stop = closed_at<Side::buy, &SideRules::stop>;
    constexpr auto long_target = closed_at<Side::buy, &SideRules::target>;
    static const ClassRow row = {
        .name = "PairsStrategy",
        .doc =
            "A strategy of the spread between two symbols, `close(left) - close(right)`.\n\n"
            "    spread = close(pick(\"BTC\")) - close(pick(\"ETH\"))\n"
            "    pair = PairsStrategy(\"BTC\", \"ETH\").long_spread_on(zscore(spread, 50) < -2, zscore(spread, 50) > 0)\n"
            "    report = pair.run(PaperWallet(10_000.0), snapshots)\n\n"
            "A long spread is long the left symbol and short the right one, a short spread the other way round; each leg is\n"
            "for half the size. An entry on one side turns the other round, and an exit closes both legs. On a bar on which one\n"
            "side leaves and the other would enter, the strategy only leaves. Both legs are opened on one bar: where one rests, the\n"
            "other waits for it. Legs that never share a bar, such as those of two exchanges, are opened one after the other.\n\n"
            "Every signal and indicator must name the series that it reads, with `pick()`. A strategy never changes: each\n"
            "method gives a new one, and every run begins anew.",
        .constructor = constructor<"left, right", make>(),
        .methods = with_resumable_runs<resumable<Builder>>(
            {method<"long_spread_on", "enter, exit=None", long_side>(
                 "Hold the long spread from where `enter` is true until `exit` is."),
             method<"on", "enter, exit=None", long_side>("The same as `long_spread_on`."),
             method<"short_spread_on", "enter, exit=None", side<Side::sell>>(
                 "Hold the short spread from where `enter` is true until `exit` is."),
             method<"long_spread_stop_loss", "level", long_stop>(
                 "Close a long spread that falls to this level. Levels are values of the spread, not prices. Each close is\n"
                 "compared with them, and both legs are closed at the next open.\n\n"
                 "This one lies 3 below the spread at the entry. A division by 0 has no value, so `latch` holds that of the last\n"
                 "crossing:\n\n"
                 "    spread = close(pick(\"BTC\")) - close(pick(\"ETH\"))\n"
                 "    enter = zscore(spread, 50).crosses_below(-2)\n"
                 "    entry = latch(if_else(enter, spread, spread / 0))\n"
                 "    pair.long_spread_on(enter, zscore(spread, 50) > 0).long_spread_stop_loss(entry - 3)"),
             method<"spread_stop_loss", "level", long_stop>("The same as `long_spread_stop_loss`."),
             method<"long_spread_take_profit", "level", long_target>(
                 "Close a long spread that rises to this level."),
             method<"spread_take_profit", "level", long_target>("The same as `long_spread_take_profit`."),
             method<"short_spread_stop_loss", "level", closed_at<Side::sell, &SideRules::stop>>(
                 "Close a short spread that rises to this level."),
             method<"short_spread_take_profit", "level", closed_at<Side::sell, &SideRules::target>>(
                 "Close a short spread that falls to this level."),
             method<"position_sizing", "source", position_sizing>(
                 "The share of the account that both legs are for together: 1 unless this is given. On a bar where\n"
                 "`source` has no value the strategy leaves everything as it is."),
             method<"rebalance_on", "signal", rebalance_on>(
                 "Bring both legs back to their size on the bars where `signal` is true, such as `every(20)`."),
             run_method<Builder>()}),
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
