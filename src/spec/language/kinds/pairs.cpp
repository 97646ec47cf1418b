// Documents of the spread between two symbols.
#include "indicators/pair_spread.h"
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/kinds/rules.h"
#include "strategies/pairs.h"

namespace torvex {
namespace {

constexpr WrittenField kFields[] = {{"left", FieldType::root, Omitted::sole_series, {}},
                                    {"right", FieldType::root, Omitted::sole_series, {}},
                                    signal("enter"),
                                    signal("exit"),
                                    number("stop_loss"),
                                    number("take_profit"),
                                    side("long_spread", kSide),
                                    side("short_spread", kSide),
                                    number("sizing"),
                                    signal("rebalance_on"),
                                    kNotes};

// The long spread may be written without a record of its own.
Status check_spreads(const Record& document) {
    const bool has_record = document.is_written("long_spread");
    for (const WrittenField& field : kSideFields) {
        if (has_record && document.is_written(field.name)) {
            return refuse(
                "a pairs document sets both the flat `enter`/`exit`/`stop_loss`/`take_profit` keys and a "
                "`long_spread:` block — they are two spellings of the same side (long left / short right); keep "
                "one");
        }
    }
    if (has_record || document.is_written("enter")) return {};
    if (!document.is_written("short_spread")) {
        return refuse(
            "a pairs document wires neither direction — give `long_spread:` (or the flat `enter:`) to trade the "
            "spread from the cheap tail, and/or `short_spread:` to trade it from the rich one");
    }
    for (const WrittenField& field : kSideFields) {
        if (!document.is_written(field.name)) continue;
        return refuse(fill("`{}:` belongs to the long spread, which has no `enter:` — write it under `short_spread:` "
                           "if that is the side that it is for",
                           field.name));
    }
    return {};
}

Result<TradeRules> rules_of(const Record& document, const BuildContext& context) {
    const RecordPtr &long_record = document.record("long_spread"), &shorts = document.record("short_spread");
    const Written& longs = long_record ? static_cast<const Written&>(*long_record) : document;
    TradeRules rules;
    RulesBuilder builder(context);
    builder.take_signals(longs, rules.longs());
    if (shorts) builder.take_signals(*shorts, rules.shorts());
    builder.read_position({});
    builder.take_levels(longs, rules.longs());
    if (shorts) builder.take_levels(*shorts, rules.shorts());
    builder.read_position(context.position);
    builder.take(document, "sizing", rules.sizing);
    return builder.finished(std::move(rules));
}

Result<Chain<Snapshot, Atom>> series_of(const Json& root, const BuildContext& context) {
    return Builder({.schema = context.schema, .root = root}).series({});
}

BuiltStrategy build(const Record& document, BuildContext context) {
    context.ambiguous_kind = "pairs";
    const Json &left_root = document.scalar("left"), &right_root = document.scalar("right");
    const Result<std::string> left = sole_symbol(left_root, kLeft, context.ambiguous_kind);
    if (!left) return std::unexpected(left.error());
    const Result<std::string> right = sole_symbol(right_root, kRight, context.ambiguous_kind);
    if (!right) return std::unexpected(right.error());
    const Scope left_leg{Symbol(*left), context.book, *context.position},
        right_leg{Symbol(*right), context.book};
    if (Status status = Pairs::check_legs(left_leg.symbol, right_leg.symbol); !status) {
        return std::unexpected(std::move(status.error()));
    }

    auto left_series = series_of(left_root, context), right_series = series_of(right_root, context);
    if (!left_series) return std::unexpected(std::move(left_series.error()));
    if (!right_series) return std::unexpected(std::move(right_series.error()));
    Result<TradeRules> rules = rules_of(document, context);
    if (!rules) return std::unexpected(std::move(rules.error()));
    Result<Signal> rebalance = gate_of(document, context, constant_signal(false));
    if (!rebalance) return std::unexpected(std::move(rebalance.error()));
    return std::make_unique<Pairs>(left_leg, right_leg,
                                   pair_spread(std::move(*left_series), std::move(*right_series)),
                                   std::move(*rules), std::move(*rebalance));
}

}  // namespace

constexpr StrategyRow kPairsRow{{"PairsStrategySpecRaw", kFields, "pairs"}, build, check_spreads};

}  // namespace torvex
