#include "python/src/strategies/builders.h"
#include "python/src/strategies/many_symbols.h"

namespace torvex::python {
namespace {

using Builder = MultiAssetBuilder;

Builder make(Arguments&) { return {}; }

template <Name name, auto enter, auto exit>
Builder side(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.*enter = signal_factory(arguments.take_object(), name.text);
    PyObject* leaving = arguments.take_object();
    changed.*exit = leaving == Py_None ? Ref() : signal_factory(leaving, name.text);
    return changed;
}
Builder position_sizing(const Builder& self, Arguments& arguments) {
    Builder changed = copy_to_change(self);
    changed.sizing = source_factory(arguments.take_object(), "position_sizing");
    return changed;
}

std::string write(const Builder&) { return "MultiAssetStrategy(...)"; }

}  // namespace

std::unique_ptr<Strategy> MultiAssetBuilder::build(double equity) const {
    fate.use();
    const auto rules = [enter_long = signals_by(enter_long), exit_long = signals_by(exit_long),
                        enter_short = signals_by(enter_short), exit_short = signals_by(exit_short),
                        sizing = sources_by(sizing, 1.0)](const Scope& scope) {
        TradeRules made;
        made.longs().enter = enter_long(scope.symbol);
        made.longs().exit = exit_long(scope.symbol);
        made.shorts().enter = enter_short(scope.symbol);
        made.shorts().exit = exit_short(scope.symbol);
        made.sizing = sizing(scope.symbol);
        return made;
    };
    return std::make_unique<MultiAsset>(book_over(equity), rules, universe, rebalance);
}

template <>
const ClassRow& class_row<MultiAssetBuilder>() {
    static const ClassRow row = {
        .name = "MultiAssetStrategy",
        .doc =
            "The rules of one symbol, applied to each of many on its own.\n\n"
            "    def rises(sym):\n"
            "        return close(pick(sym)) > sma(close(pick(sym)), 50)\n\n"
            "    trend = MultiAssetStrategy().long_on(rises, lambda sym: ~rises(sym)).position_sizing(lambda sym: value(0.1))\n"
            "    report = trend.run(PaperWallet(10_000.0), snapshots)\n\n"
            "Rules are functions of the symbol. Each is called once for a symbol, when the run first meets it, and what it\n"
            "raises ends the run. A strategy never changes: each method gives a new one, and every run begins anew.",
        .constructor = constructor<"", make>(),
        .methods = methods_of_many<Builder>({
            method<"long_on", "enter, exit=None", side<"long_on", &Builder::enter_long, &Builder::exit_long>>(
                "Hold a symbol from where its `enter` signal is true until its `exit` signal is."),
            method<"short_on", "enter, exit=None",
                   side<"short_on", &Builder::enter_short, &Builder::exit_short>>(
                "Be short a symbol from where its `enter` signal is true until its `exit` signal is."),
            method<"position_sizing", "factory", position_sizing>(
                "The share of the account that a symbol's entries are for: 1 unless this is given. On a bar where the\n"
                "symbol's indicator has no value its position is left as it is.\n\n"
                "Where the cash is short, symbols get it in the order of their names: shares of 1 over their number leave some\n"
                "for all."),
            method<"rebalance_on", "signal", rebalance_on<Builder>>(
                "Bring all positions back to their sizes on the bars where `signal` is true, such as `every(20)`. Two symbols\n"
                "at 60 % and 40 %, put back each month:\n\n"
                "    shares = {\"BTC\": 0.6, \"ETH\": 0.4}\n"
                "    mix = MultiAssetStrategy().any_of(list(shares)).long_on(lambda sym: close(pick(sym)) > 0)\n"
                "    mix = mix.position_sizing(lambda sym: value(shares[sym])).rebalance_on(monthly())"),
        }),
        .slots = {repr<write>(), traverse<&Builder::enter_long, &Builder::exit_long, &Builder::enter_short,
                                          &Builder::exit_short, &Builder::sizing>()},
    };
    return row;
}

}  // namespace torvex::python
