// Documents that trade each of many symbols by the same rules.
#include "spec/language/kinds/kinds.h"
#include "spec/language/kinds/rules.h"
#include "strategies/multi_asset.h"

namespace torvex {
namespace {

constexpr WrittenField kSideFields[] = {for_each_symbol("enter", Omitted::required), for_each_symbol("exit"),
                                        for_each_symbol("stop_loss"), for_each_symbol("take_profit")};
constexpr RecordRow kSymbolSide{"MultiSideSpec", kSideFields, "multi_side", true};
constexpr WrittenField kFields[] = {side("long", kSymbolSide), side("short", kSymbolSide),
                                    for_each_symbol("sizing"), kUniverse,
                                    signal("rebalance_on"),    kNotes};

Result<TradeRules> rules_of_symbol(const Record& document, BuildContext context) {
    TradeRules rules;
    RulesBuilder builder(std::move(context), {"multi-asset", " "});
    builder.take_sides(document, rules);
    builder.take(document, "sizing", rules.sizing);
    return builder.finished(std::move(rules));
}

BuiltStrategy build(const Record& document, BuildContext context) {
    context.traded = universe_of(document).series();
    auto rules = rules_for_each_symbol(rules_of_symbol, document, context);
    if (!rules) return std::unexpected(std::move(rules.error()));
    Result<Signal> rebalance = gate_of(document, context, constant_signal(false));
    if (!rebalance) return std::unexpected(std::move(rebalance.error()));
    return std::make_unique<MultiAsset>(context.book, std::move(*rules), universe_of(document),
                                        std::move(*rebalance));
}

}  // namespace

constexpr StrategyRow kMultiRow{{"MultiAssetStrategySpec", kFields, "multi", true}, build};

}  // namespace torvex
