#include "spec/language/node.h"

#include "base/text.h"
#include "spec/language/advice.h"

namespace torvex {
namespace {

std::optional<PayloadType> type_of_literal(const Json& literal) {
    if (literal.text()) return PayloadType::Str;
    if (literal.boolean()) return PayloadType::Bool;
    if (literal.real()) return PayloadType::Real;
    return {};  // a list, or a placeholder
}

std::optional<PayloadType> type_of(const Tag& tag, const std::vector<FieldValue>& values) {
    if (tag.yields.rule == Yields::always) return tag.yields.type;
    if (tag.yields.rule == Yields::when_built || values.empty()) return {};
    if (tag.yields.rule == Yields::literal) return type_of_literal(std::get<Json>(values[0]));
    const auto fields = tag.form.fields();
    const auto passed_on = std::ranges::find(fields, Slot::any, &WrittenField::slot) - fields.begin();
    return std::get<NodePtr>(values[passed_on])->type();
}

std::string names_of(std::span<const PayloadType> types) {
    std::vector<std::string_view> names;
    for (const PayloadType type : types) names.push_back(type_name(type));
    return joined(names, " or ");
}

// A word that names no tag was read as a text, which is seldom meant where a text does not fit.
const std::string* unknown_tag(const Node& expression) {
    if (expression.tag().yields.rule != Yields::literal || expression.values().empty()) return nullptr;
    const std::string* word = std::get<Json>(expression.values()[0]).text();
    return word && !find_expression_tag(*word) ? word : nullptr;
}
std::string what_became_of(const std::string& word) {
    return fill("`{}` names no tag, so it was read as a string constant", word);
}
Refusal noting_advice(Refusal refusal, const std::string& word) {
    const std::string advice = advice_on_text(word);
    return advice.empty() ? refusal : std::move(refusal).noting(advice);
}

std::unexpected<Refusal> refuse_output(const Node& expression, const std::string& reason) {
    const std::string* word = unknown_tag(expression);
    if (!word) return refuse(reason);
    return std::unexpected(noting_advice(Refusal(reason + " — " + what_became_of(*word)), *word));
}

// The expressions in a list of records are their values.
std::string_view slot_name(const WrittenField& field) { return field.record ? "case value" : field.name; }

Status check_part(const Node& node, const WrittenField& field, const Node& part) {
    const std::span<const PayloadType> types = admitted(field.slot);
    if (types.empty() || !part.type() || std::ranges::count(types, *part.type())) return {};
    return refuse_output(
        part, fill("!{}'s `{}` expects a {} source, but !{} produces {}", node.tag().name, slot_name(field),
                   names_of(types), part.tag().name, type_name(*part.type())));
}

Status check_items(const Node& node, const WrittenField& field, const FieldValue& value) {
    const auto& parts = Written::pointer<std::vector<NodePtr>>(value);
    for (std::size_t i = 0; i < parts.size(); ++i) {
        Status status = check_part(node, field, *parts[i]);
        if (!status) return within_key(fill("[{}]", i), std::move(status));
    }
    const auto& cases = Written::pointer<std::vector<RecordPtr>>(value);
    for (std::size_t i = 0; i < cases.size(); ++i) {
        if (cases[i]->values().empty()) continue;  // a placeholder stands for it
        Status status = check_part(node, field, *cases[i]->node("value"));
        if (!status)
            return std::unexpected(std::move(status.error()).within_key("value").within_key(fill("[{}]", i)));
    }
    return {};
}

void write(const Written& part, std::string& text);

void write(const Json& value, std::string& text) { text += value.write(); }
template <class Part>
void write(const std::shared_ptr<const Part>& part, std::string& text) {
    if constexpr (std::is_same_v<Part, Node>) {
        if (part) part->write(text);
    } else {
        if (part) write(*part, text);
    }
}
template <class Part>
void write(const std::vector<Part>& parts, std::string& text) {
    for (const Part& part : parts) write(part, text), text += ';';
}
void write(const Written& part, std::string& text) {
    for (const FieldValue& value : part.values()) {
        std::visit([&](const auto& held) { write(held, text); }, value);
        text += ',';
    }
}

}  // namespace

bool Written::is_written(std::string_view name) const {
    const auto field = std::ranges::find(fields_, name, &WrittenField::name);
    if (field == fields_.end()) return false;
    const Json* scalar = std::get_if<Json>(&values_.at(field - fields_.begin()));
    return !scalar || !scalar->is_null();
}

const FieldValue& Written::value(std::string_view name) const {
    const auto field = std::ranges::find(fields_, name, &WrittenField::name);
    if (field == fields_.end()) throw InvariantFailure(fill("there is no field `{}`", name));
    return values_.at(field - fields_.begin());
}

Node::Node(const Tag& tag, const Form& form, std::vector<FieldValue> values, bool is_open)
    : Written(form.fields(), std::move(values), is_open),
      tag_(tag),
      form_(form),
      type_(type_of(tag, this->values())) {}

void Node::write(std::string& text) const {
    text += tag_.name;
    text += &form_ == &tag_.form ? '(' : '[';
    torvex::write(*this, text);
    text += ')';
}

Status check_parts(const Node& node) {
    const auto fields = node.fields();
    const auto fail_in = [&](const WrittenField& field, Status status) {
        if (node.form().shape == Form::map) status = within_key(field.name, std::move(status));
        return within_key(node.tag().name, std::move(status));  // which the message names by itself
    };
    for (std::size_t i = 0; i < node.values().size(); ++i) {
        const NodePtr& part = Written::pointer<NodePtr>(node.values()[i]);
        Status status = part ? check_part(node, fields[i], *part) : Status();
        if (!status) return fail_in(fields[i], std::move(status));
    }
    for (std::size_t i = 0; i < node.values().size(); ++i) {
        Status status = check_items(node, fields[i], node.values()[i]);
        if (!status) return fail_in(fields[i], std::move(status));
    }
    return {};
}

Refusal noting_unknown_tag(Refusal refusal, const Node& expression) {
    const std::string* word = unknown_tag(expression);
    return word ? noting_advice(std::move(refusal).noting(what_became_of(*word)), *word) : refusal;
}

Status expect_output(const Node& expression, PayloadType required) {
    if (!expression.type() || *expression.type() == required) return {};
    return refuse_output(
        expression, fill("!{} produces {}, but a {}-valued expression is required here", expression.tag().name,
                         type_name(*expression.type()), type_name(required)));
}

std::vector<SlotDemand> slot_demands(std::string_view name) {
    if (name.starts_with('!')) name.remove_prefix(1);
    const Tag* tag = find_expression_tag(name);
    if (!tag) return {};
    // In the order in which they are checked: lists after single expressions, and last what takes any type.
    const auto turn = [](const WrittenField& field) {
        return field.slot == Slot::any ? 2 : field.type != FieldType::node;
    };
    std::vector<WrittenField> fields(tag->form.fields().begin(), tag->form.fields().end());
    std::ranges::stable_sort(fields, {}, turn);
    std::vector<SlotDemand> demands;
    for (const WrittenField& field : fields) {
        if (field.slot != Slot::none) demands.push_back({slot_name(field), admitted(field.slot)});
    }
    return demands;
}

}  // namespace torvex
