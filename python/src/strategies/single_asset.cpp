#include "python/src/strategies/builders.h"
#include "python/src/strategies/frame_bars.h"
#include "python/src/strategies/rooting.h"
#include "python/src/strategies/run.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

using Builder = SingleAssetBuilder;

Builder make(Arguments& arguments) { return {arguments.take<Symbol>()}; }

void refuse_on_preset(const Builder& self, std::string_view method, std::string_view what) {
    if (!self.is_preset) return;
    raise(PyExc_ValueError, fill("{} is not supported on a preset strategy; build one from scratch with "
                                 "torvex.Strategy(symbol) if you need custom {}",
                                 method, what));
}

template <Name name, Side which>
Builder side(const Builder& self, Arguments& arguments) {
    const auto entering = arguments.take<Shared<AnySignal>>();
    const auto leaving = arguments.take<std::optional<Shared<AnySignal>>>();
    refuse_on_preset(self, name.text, "sides");
    Builder changed = copy_to_change(self);
    SideRules& rules = changed.rules.on(which);
    rules.enter = rooted(*entering, self.symbol);
    rules.exit = leaving ? rooted(**leaving, self.symbol) : constant_signal(false);
    changed.fed_until = std::max({self.fed_until, entering->fed_until, leaving ? (*leaving)->fed_until : ""});
    return changed;
}
Builder position_sizing(const Builder& self, Arguments& arguments) {
    const auto source = arguments.take<Shared<AnySource>>();
    refuse_on_preset(self, "position_sizing", "sizing");
    Builder changed = copy_to_change(self);
    changed.rules.sizing = rooted(*source, self.symbol);
    return changed;
}
Builder rebalance_on(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.rules.rebalance = rooted(*arguments.take<Shared<AnySignal>>(), self.symbol);
    return changed;
}

RefTo<"RunReport"> run_over_frame(const Builder& self, Arguments& arguments) {
    PyObject* wallet = arguments.take_object();
    PyObject* const rows = arguments.take_object();
    FrameBars bars(self.symbol, rows);
    warn_each(doubts_about_past("a signal of this strategy", self.fed_until, bars.dates()));
    std::uint64_t built_of = 0;
    each_chain(self.rules, [&](const auto& chain) { built_of = std::max(built_of, chain->shape().built_of); });
    warn_each(doubts_about_days(built_of, rows));
    const Closes closes = bars.closes();
    return run(
        wallet, bars, bars.market(), [&](double equity) { return self.build(equity); }, &closes);
}

std::string write(const Builder& self) {
    const std::string_view kind = self.is_preset ? "preset, " : "";
    return fill("Strategy({}symbol='{}')", kind, self.symbol.str());
}

}  // namespace

std::unique_ptr<Strategy> SingleAssetBuilder::build(double equity) const {
    fate.use();
    return std::make_unique<SingleAsset>(symbol, rules, is_preset ? Joint<Book>() : book_over(equity));
}

template <>
const ClassRow& class_row<SingleAssetBuilder>() {
    static const ClassRow row = {
        .name = "Strategy",
        .doc =
            "A strategy of one symbol: when to hold it, long or short, and for how much of the account.\n\n"
            "    trend = Strategy(\"BTC\").long_on(close() > sma(close(), 50), close() < sma(close(), 50))\n"
            "    report = trend.run(PaperWallet(10_000.0), bars)\n\n"
            "A strategy never changes: each method gives a new one, and every run begins anew. Signals and indicators are\n"
            "taken with the state that they have at the call; what they are fed later does not reach the strategy.\n\n"
            "An entry on one side turns a position on the other round. All orders fill at the next open of the symbol.\n"
            "Stops and take-profits are written in documents, see `load_spec`, and so is what `optimize` searches. They rest from\n"
            "the bar after the entry on. The wallet says what trades cost.\n\n"
            "Nothing is traded before all signals and sizes are stable: an EMA has a value at once, but its start shows in\n"
            "it for a while. `stable_bars()` of a signal or an indicator tells for how long, and its `unstable()` waives the wait.",
        .constructor = constructor<"symbol", make>(),
        .methods = with_resumable_runs<resumable<Builder>>(
            {method<"long_on", "enter, exit=None", side<"long_on", Side::buy>>(
                 "Hold the symbol from where `enter` is true until `exit` is; without `exit`, until a short begins."),
             method<"short_on", "enter, exit=None", side<"short_on", Side::sell>>(
                 "Be short from where `enter` is true until `exit` is; without `exit`, until a long begins."),
             method<"rebalance_on", "signal", rebalance_on>(
                 "Bring the position back to its size on the bars where `signal` is true. `every(20)` does so on each\n"
                 "twentieth bar."),
             method<"position_sizing", "source", position_sizing>(
                 "The share of the account that an entry is for: 1, which is all of it, unless this is given; `value(0.5)` is\n"
                 "half. On a bar where `source` has no value the strategy leaves everything as it is."),
             method<"run", "wallet, candles", run_over_frame>(
                 "Trade over the bars of a pandas or polars frame, or of a dict of columns, and return the `RunReport`.\n\n"
                 "Only `close` must be there; drop the rows in which it is NaN. The bars have neither times nor overlays, so a\n"
                 "rule that reads the calendar, such as `monthly()`, never fires. Atoms have both: a `Portfolio` of this one\n"
                 "strategy runs over them." +
                 what_a_run_leaves)}),
        .properties = {absent("stop_loss", "stops are written in documents, as `help(torvex.load_spec)` tells"),
                       absent("take_profit",
                              "levels are written in documents, as `help(torvex.load_spec)` tells"),
                       absent("backtest", "`strategy.run(wallet, bars)` trades over bars"),
                       absent("evaluate", "`evaluate_report(strategy.run(wallet, bars))` judges a run")},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
