// Documents that hold the best and the worst of many symbols.
#include "strategies/basket.h"

#include "spec/language/kinds/kinds.h"
#include "spec/language/kinds/rules.h"

namespace torvex {
namespace {

constexpr WrittenField kSideFields[] = {for_each_symbol("stop_loss"), for_each_symbol("take_profit")};
constexpr RecordRow kSymbolSide{"BasketSideSpec", kSideFields, "basket_side", true};
constexpr WrittenField kFields[] = {{"selection", FieldType::selection, Omitted::required, {}},
                                    for_each_symbol("score", Omitted::required),
                                    for_each_symbol("sizing", Omitted::required),
                                    kUniverse,
                                    signal("rebalance_on"),
                                    {"balance_sides", FieldType::boolean, true, {}},
                                    side("long", kSymbolSide),
                                    side("short", kSymbolSide),
                                    kNotes};

Selection selection_of(const Node& rule) {
    const std::string_view name = rule.tag().name;
    if (name == "everything") return Selection::everything();
    const auto count = [&](std::string_view field) { return *rule.scalar(field).unsigned_integer(); };
    const auto level = [&](std::string_view field) { return *rule.scalar(field).real(); };
    Selection of = selection_of(*rule.node("of"));
    if (name == "top_bottom") return Selection::top_bottom(count("longs"), count("shorts"), std::move(of));
    if (name == "threshold") return Selection::threshold(level("long_min"), level("short_max"), std::move(of));
    return Selection::quantile(level("long_q"), level("short_q"), std::move(of));
}

// Only the levels know what is held of the symbol: scores and sizes are those of all symbols alike.
Result<BasketRules> rules_of_symbol(const Record& document, BuildContext context) {
    const auto held = std::exchange(context.position, Joint<Position>());
    BasketRules rules;
    RulesBuilder builder(std::move(context), {"basket", "."});
    builder.take(document, "score", rules.score);
    builder.take(document, "sizing", rules.sizing);
    builder.read_position(held);
    builder.take_sides(document, rules);
    return builder.finished(std::move(rules));
}

BuiltStrategy build(const Record& document, BuildContext context) {
    context.traded = universe_of(document).series();
    auto rules = rules_for_each_symbol(rules_of_symbol, document, context);
    if (!rules) return std::unexpected(std::move(rules.error()));
    Basket::Setup setup{.rules = std::move(*rules),
                        .selection = selection_of(*document.node("selection")),
                        .universe = universe_of(document),
                        .balances_sides = *document.scalar("balance_sides").boolean()};
    Result<Signal> rebalance = gate_of(document, context, std::move(setup.rebalance));
    if (!rebalance) return std::unexpected(std::move(rebalance.error()));
    setup.rebalance = std::move(*rebalance);
    return std::make_unique<Basket>(context.book, std::move(setup));
}

}  // namespace

constexpr StrategyRow kBasketRow{{"BasketStrategySpec", kFields, "basket", true}, build};

}  // namespace torvex
