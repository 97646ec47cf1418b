// Documents of the spread between two symbols.
#include "strategies/pairs.h"

#include "indicators/pair_spread.h"
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/kinds/rules.h"

namespace torvex {
namespace {

constexpr RecordRow kSpread{"SideSpec", kSideFields, "side", true};
constexpr WrittenField kFields[] = {{"left", FieldType::root, Omitted::sole_series, {}},
                                    {"right", FieldType::root, Omitted::sole_series, {}},
                                    signal("enter"),
                                    signal("exit"),
                                    number("stop_loss"),
                                    number("take_profit"),
                                    side("long_spread", kSpread),
                                    side("short_spread", kSpread),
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
        return refuse(
            fill("`{}:` belongs to the long spread, which has no `enter:` — write it under `short_spread:` "
                 "if that is the side that it is for",
                 field.name));
    }
    return {};
}

Result<TradeRules> rules_of(const Record& document, const BuildContext& context) {
    const RecordPtr &long_record = document.record("long_spread"), &shorts = document.record("short_spread");
    const Written& longs = long_record ? static_cast<const Written&>(*long_record) : document;
    const std::string_view long_name = long_record ? "long_spread" : "", short_name = "short_spread";
    TradeRules rules;
    RulesBuilder builder(context);
    builder.take_signals(long_name, longs, rules.longs());
    if (shorts) builder.take_signals(short_name, *shorts, rules.shorts());
    builder.read_position({});
    builder.take_levels(long_name, longs, rules.longs());
    if (shorts) builder.take_levels(short_name, *shorts, rules.shorts());
    builder.read_position(context.position);
    builder.take(document, "sizing", rules.sizing);
    return builder.finished(std::move(rules));
}

struct Leg {
    Symbol symbol;
    Chain<Snapshot, Atom> series;  // whose closes make the spread
};
Result<Leg> leg_of(const Record& document, const RootKey& key, const BuildContext& context) {
    const Json& root = document.scalar(key.key);
    const Result<std::string> symbol = sole_symbol(root, key, context.ambiguous_kind);
    if (!symbol) return std::unexpected(symbol.error());
    auto series = Builder({.columns = context.columns, .root = root}).series({});
    if (!series) return std::unexpected(std::move(series.error()));
    return Leg{Symbol(*symbol), std::move(*series)};
}

BuiltStrategy build(const Record& document, BuildContext context) {
    context.ambiguous_kind = "pairs";
    Result<Leg> left = leg_of(document, kLeft, context);
    if (!left) return std::unexpected(std::move(left.error()));
    Result<Leg> right = leg_of(document, kRight, context);
    if (!right) return std::unexpected(std::move(right.error()));
    if (Status status = Pairs::check_legs(left->symbol, right->symbol); !status) {
        return std::unexpected(std::move(status.error()));
    }

    for (const Leg* leg : {&*left, &*right}) context.traded |= leg->series->shape().series;
    Result<TradeRules> rules = rules_of(document, context);
    if (!rules) return std::unexpected(std::move(rules.error()));
    Result<Signal> rebalance = gate_of(document, context, constant_signal(false));
    if (!rebalance) return std::unexpected(std::move(rebalance.error()));
    return std::make_unique<Pairs>(Scope{left->symbol, context.book, *context.position},
                                   Scope{right->symbol, context.book},
                                   pair_spread(std::move(left->series), std::move(right->series)),
                                   std::move(*rules), std::move(*rebalance));
}

}  // namespace

constexpr StrategyRow kPairsRow{{"PairsStrategySpecRaw", kFields, "pairs", true}, build, check_spreads};

}  // namespace torvex
