// Documents of a strategy of one symbol.
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/kinds/rules.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

constexpr WrittenField kFields[] = {{"root", FieldType::root, Omitted::sole_series, {}},
                                    side("long", kSide),
                                    side("short", kSide),
                                    number("sizing"),
                                    signal("rebalance_on"),
                                    kNotes};

BuiltStrategy build(const Record& document, BuildContext context) {
    const Result<std::string> symbol = sole_symbol(document.scalar("root"), kRoot, "single-asset");
    if (!symbol) return std::unexpected(symbol.error());
    context.root = document.scalar("root");

    SingleAssetRules chains;
    if (const auto series = Builder(context).series({})) chains.series = (*series)->shape().series;
    RulesBuilder builder(context);
    builder.take_sides(document, chains);
    builder.take(document, "sizing", chains.sizing);
    builder.take(document, "rebalance_on", chains.rebalance);
    Result<SingleAssetRules> rules = builder.finished(std::move(chains));
    if (!rules) return std::unexpected(std::move(rules.error()));
    return std::make_unique<SingleAsset>(Symbol(*symbol), std::move(*rules), context.book, *context.position);
}

}  // namespace

constexpr StrategyRow kSingleRow{{"SingleStrategySpec", kFields, "single"}, build};

}  // namespace torvex
