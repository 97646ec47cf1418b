#include "python/src/strategies/builders.h"
#include "python/src/strategies/many_symbols.h"
#include "python/src/strategies/selection.h"

namespace torvex::python {
namespace {

using Builder = BasketBuilder;

Builder make(Arguments&) { return {}; }

template <Name name, auto place>
Builder by_symbol(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.*place = source_factory(arguments.take_object(), name.text);
    return changed;
}
template <auto rule>
Builder select(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.selection = rule(arguments);
    return changed;
}
Selection given(Arguments& arguments) { return arguments.take<Selection>(); }

Builder balance_sides(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.balances_sides = arguments.take<bool>();
    return changed;
}

std::string write(const Builder&) { return "BasketStrategy(...)"; }

}  // namespace

std::unique_ptr<Strategy> BasketBuilder::build(double equity) const {
    fate.use();
    Basket::Setup setup = *this;
    setup.rules = [score = sources_by(score, 0.0), size = sources_by(size, 0.0)](const Scope& scope) {
        BasketRules made;
        made.score = score(scope.symbol);
        made.sizing = size(scope.symbol);
        return made;
    };
    return std::make_unique<Basket>(book_over(equity), std::move(setup));
}

template <>
const ClassRow& class_row<BasketBuilder>() {
    static const ClassRow row = {
        .name = "BasketStrategy",
        .doc =
            "Holds the best and the worst of many symbols, by a score.\n\n"
            "    momentum = (\n"
            "        BasketStrategy()\n"
            "        .scored_by(lambda sym: close(pick(sym)).roc(20))\n"
            "        .sized_by(lambda sym: value(0.1))\n"
            "        .top_bottom(5, 5)\n"
            "        .rebalance_on(every(20))\n"
            "    )\n"
            "    report = momentum.run(PaperWallet(10_000.0), snapshots)\n\n"
            "On the bars of its gate the basket scores all symbols, and the selection says which are held long and which\n"
            "short. It opens what is new and closes what has dropped out; what it holds on the right side already stays as\n"
            "it is, and so does what has no bar then. Without a selection or without sizes it holds nothing.\n\n"
            "Scores and sizes are functions of the symbol. Each is called once for a symbol, when the run first meets it, and\n"
            "what it raises ends the run. A strategy never changes: each method gives a new one, and every run begins anew.",
        .constructor = constructor<"", make>(),
        .methods = methods_of_many<Builder>({
            method<"scored_by", "factory", by_symbol<"scored_by", &Builder::score>>(
                "The indicator that a symbol is ranked by."),
            method<"sized_by", "factory", by_symbol<"sized_by", &Builder::size>>(
                "The share of the account that a symbol is held for, once it is selected. What is more than the account may\n"
                "carry, such as five longs and five shorts of 0.2 without `PaperWallet(..., max_gross=2)`, is cut alike for all."),
            method<"selection", "rule", select<given>>(
                "Which symbols are held on which side: a `Selection`, such as `quantile(0.1, 0.1)`."),
            method<"top_bottom", "longs, shorts, of=None", select<top_bottom>>(
                "Select by the rule of `torvex.top_bottom`."),
            method<"threshold", "long_min, short_max, of=None", select<threshold>>(
                "Select by the rule of `torvex.threshold`."),
            method<"quantile", "long_q, short_q, of=None", select<quantile>>(
                "Select by the rule of `torvex.quantile`."),
            method<"balance_sides", "balance=True", balance_sides>(
                "Scale the larger side down to the smaller one, which is so unless it is turned off here."),
            method<"rebalance_on", "signal", rebalance_on<Builder>>(
                "Select anew only on the bars where `signal` is true, such as `every(20)`: else it is\n"
                "done on each bar.\n\n"
                "What stays selected is not resized then: it keeps the units that it was opened with. A `MultiAssetStrategy`\n"
                "does resize on its `rebalance_on`. To get back to equal weights, compute the choice beforehand, put it on the\n"
                "bars as a column (`OverlayInfo`), and let one trade that."),
        }),
        .slots = {repr<write>(), traverse<&Builder::score, &Builder::size>()},
    };
    return row;
}

}  // namespace torvex::python
