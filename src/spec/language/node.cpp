#include "spec/language/node.h"

#include "base/text.h"

namespace torvex {
namespace {

std::optional<PayloadType> type_of_literal(const Json& literal) {
    if (literal.text()) return PayloadType::Str;
    if (literal.boolean()) return PayloadType::Bool;
    if (literal.real()) return PayloadType::Real;
    return {};  // a list, or a placeholder
}

std::optional<PayloadType> type_of(const Tag& tag, const std::vector<Node::Value>& values) {
    if (tag.yields.rule == Yields::always) return tag.yields.type;
    if (tag.yields.rule == Yields::when_built || values.empty()) return {};
    if (tag.yields.rule == Yields::literal) return type_of_literal(std::get<Json>(values[0]));
    const auto fields = tag.form.fields();
    const auto passed_on = std::ranges::find(fields, Slot::any, &TagField::slot) - fields.begin();
    return std::get<NodePtr>(values[passed_on])->type();
}

std::string names_of(std::span<const PayloadType> types) {
    std::vector<std::string_view> names;
    for (const PayloadType type : types) names.push_back(type_name(type));
    return joined(names, " or ");
}

// A word that names no tag was read as a text, which is seldom meant where a text does not fit.
std::string hint_for(const Node& expression) {
    if (expression.tag().yields.rule != Yields::literal || expression.values().empty()) return "";
    const std::string* word = std::get<Json>(expression.values()[0]).text();
    if (!word || find_expression_tag(*word)) return "";
    return fill(" — `{}` names no tag, so it was read as a string constant", *word);
}

Status check_part(const Node& node, std::string_view slot, Slot wanted, const Node& part) {
    const std::span<const PayloadType> types = admitted(wanted);
    if (types.empty() || !part.type() || std::ranges::count(types, *part.type())) return {};
    return refuse(fill("!{}'s `{}` expects a {} source, but !{} produces {}{}", node.tag().name, slot,
                       names_of(types), part.tag().name, type_name(*part.type()), hint_for(part)));
}

bool holds_cases(const TagField& field) { return field.type == FieldType::match_cases; }

std::string_view slot_name(const TagField& field) { return holds_cases(field) ? "case value" : field.name; }

// The expression in an item of a list: of a case its value, unless a placeholder stands for the case.
const Node* expression_in(const TagField& field, const Node& item) {
    if (!holds_cases(field)) return &item;
    return item.values().empty() ? nullptr : item.part("value").get();
}

}  // namespace

Node::Node(const Tag& tag, std::vector<Value> values, bool is_open)
    : tag_(tag), values_(std::move(values)), is_open_(is_open), type_(type_of(tag, values_)) {}

const Node::Value& Node::value(std::string_view field) const {
    const auto fields = tag_.form.fields();
    return values_.at(std::ranges::find(fields, field, &TagField::name) - fields.begin());
}

Status check_parts(const Node& node) {
    const auto fields = node.tag().form.fields();
    for (std::size_t i = 0; i < node.values().size(); ++i) {
        const NodePtr* part = std::get_if<NodePtr>(&node.values()[i]);
        if (!part || !*part) continue;
        if (Status status = check_part(node, fields[i].name, fields[i].slot, **part); !status) return status;
    }
    for (std::size_t i = 0; i < node.values().size(); ++i) {
        const auto* items = std::get_if<std::vector<NodePtr>>(&node.values()[i]);
        if (!items) continue;
        for (const NodePtr& item : *items) {
            const Node* part = expression_in(fields[i], *item);
            if (!part) continue;
            if (Status status = check_part(node, slot_name(fields[i]), fields[i].slot, *part); !status)
                return status;
        }
    }
    return {};
}

Status expect_output(const Node& expression, PayloadType required) {
    if (!expression.type() || *expression.type() == required) return {};
    return refuse(fill("!{} produces {}, but a {}-valued expression is required here{}", expression.tag().name,
                       type_name(*expression.type()), type_name(required), hint_for(expression)));
}

std::vector<SlotDemand> slot_demands(std::string_view name) {
    if (name.starts_with('!')) name.remove_prefix(1);
    const Tag* tag = find_expression_tag(name);
    if (!tag) return {};
    // In the order in which they are checked: lists after single expressions, and last what takes any type.
    const auto turn = [](const TagField& field) {
        return field.slot == Slot::any ? 2 : field.type != FieldType::node;
    };
    std::vector<TagField> fields(tag->form.fields().begin(), tag->form.fields().end());
    std::ranges::stable_sort(fields, {}, turn);
    std::vector<SlotDemand> demands;
    for (const TagField& field : fields) {
        if (field.slot != Slot::none) demands.push_back({slot_name(field), admitted(field.slot)});
    }
    return demands;
}

}  // namespace torvex
