// The rules by which documents of all kinds trade: how their sides are written, and how chains are built of them.
//
// Documents of many symbols write the same rules as templates, which are read and built for each symbol that a
// run meets.
#pragma once

#include <functional>

#include "base/text.h"
#include "spec/language/builder.h"
#include "strategies/scope.h"
#include "strategies/trade_rules.h"
#include "strategies/universe.h"

namespace torvex {

// --- as they are written ------------------------------------------------------------------------------------

constexpr WrittenField signal(std::string_view name, Omitted omitted = {}) {
    return {name, FieldType::typed_node, omitted, {}, Slot::boolean};
}
constexpr WrittenField number(std::string_view name) {
    return {name, FieldType::typed_node, {}, {}, Slot::real};
}
constexpr WrittenField side(std::string_view name, const RecordRow& record) {
    return {name, FieldType::record, {}, {}, Slot::none, &record};
}
constexpr WrittenField for_each_symbol(std::string_view name, Omitted omitted = {}) {
    return {name, FieldType::node, omitted, {}, Slot::none, nullptr, true};
}
inline constexpr WrittenField kNotes{"meta", FieldType::other, {}, {}},
    kUniverse{"universe", FieldType::universe, {}, {}};

inline constexpr WrittenField kSideFields[] = {signal("enter", Omitted::required), signal("exit"),
                                               number("stop_loss"), number("take_profit")};
inline constexpr RecordRow kSide{"SideSpec", kSideFields, "side"};

// --- as they are built --------------------------------------------------------------------------------------

// Puts expressions into the places of their chains, up to the first refusal. What is not written leaves its place
// as it is.
class RulesBuilder {
public:
    // Messages name the templates of a kind of document by both texts: "multi-asset long enter".
    struct TemplateNames {
        std::string_view kind, between;
    };

    explicit RulesBuilder(BuildContext context, TemplateNames names = {})
        : builder_(std::move(context)), names_(names) {}

    // The position that expressions read from now on.
    void read_position(std::optional<Joint<Position>> position) { builder_.read_position(std::move(position)); }

    template <class Out>
    void take(const Written& fields, std::string_view name, Chain<Snapshot, Out>& place);
    void take(const Written& fields, std::string_view name, std::optional<Source>& level);

    // Of one side, by the name of its record, if it has one.
    void take_signals(std::string_view name, const Written& side, SideRules& rules);
    void take_levels(std::string_view name, const Written& side, SideRules& rules);

    // Both sides of a document that calls them `long` and `short`.
    void take_sides(const Written& document, TradeRules& rules);

    // What was made of the chains, or the first refusal.
    template <class Made>
    Result<Made> finished(Made made) {
        if (status_) return made;
        return std::unexpected(std::move(status_.error()));
    }

private:
    Result<NodePtr> expression(const Written& fields, std::string_view name, bool is_signal) const;

    Builder builder_;
    TemplateNames names_;
    std::string_view side_;  // which is being taken
    Status status_;
};

// The signal that says when a strategy of many symbols resizes or chooses anew.
Result<Signal> gate_of(const Record& document, const BuildContext& context, Signal otherwise);

// --- for each symbol ----------------------------------------------------------------------------------------

// What the rules of a symbol read, and what their slots are given.
BuildContext context_for(const Scope& scope, const BuildContext& document);

template <class Made>
using BuildRules = Result<Made>(const Record& document, BuildContext context);

// Makes rules from the templates of a document, in the middle of a run. Their faults are told before it: they are
// built for a symbol that no data has.
template <class Made>
Result<std::function<Made(const Scope&)>> rules_for_each_symbol(BuildRules<Made>* build, const Record& document,
                                                                const BuildContext& context) {
    const Scope nobody{Symbol("__torvex_probe__"), context.book};
    if (auto probe = build(document, context_for(nobody, context)); !probe) {
        return std::unexpected(std::move(probe.error()));
    }
    return [build, document, columns = context.columns, traded = context.traded](const Scope& scope) {
        Result<Made> made = build(document, context_for(scope, {.columns = columns, .traded = traded}));
        if (made) return std::move(*made);
        throw Stopped(fill("the rules of symbol {}: {}", in_quotes(scope.symbol.str()), made.error().text()));
    };
}

// The symbols that a document restricts itself to; all, where it names none.
Universe universe_of(const Record& document);

}  // namespace torvex
