#include "spec/language/values.h"

#include <map>

#include "base/text.h"
#include "spec/language/reader.h"

namespace torvex {
namespace {

bool is_number(const Json& value) {
    return value.unsigned_integer() || value.negative_integer() || value.real();
}

Json as_real(const Json& number) {
    double value = 0.0;
    (void)load(number, value);
    return value;
}

// A value with its kind, for messages.
std::string diagnosed(const Json& value) {
    if (value.object()) return "map " + value.write();
    if (value.list()) return "sequence " + value.write();
    return value.text() ? "string " + quoted(*value.text()) : value.write();
}

Result<Json> positive_integer(const Json& written) {
    static constexpr std::string_view expected = "a positive integer";
    if (written.unsigned_integer() && *written.unsigned_integer() > 0) return written;
    if (written.unsigned_integer() || written.negative_integer())
        return refuse(invalid_value(written, expected));
    return refuse_type(written, expected);
}

// The expressions that stand for fields which are left out: every document shares them.
const NodePtr& default_expression(std::string_view written) {
    static const auto expressions = [] {
        std::map<std::string_view, NodePtr> expressions;
        for (const Tag* tag : expression_tags()) {
            for (const TagField& field : tag->form.fields()) {
                if (field.omitted.meaning != Omitted::expression) continue;
                expressions.try_emplace(field.omitted.tag, *Reader().expression(field.omitted.tag.substr(1)));
            }
        }
        return expressions;
    }();
    return expressions.find(written)->second;
}

}  // namespace

std::unexpected<Refusal> refuse_type(const Json& found, std::string_view expected) {
    return refuse(found.is_null() ? fill("invalid type: unit value, expected {}", expected)
                                  : invalid_type(found, expected));
}

Result<Json> read_literal(const Json& written) {
    if (written.text() || written.boolean()) return written;
    if (is_number(written)) return as_real(written);
    if (!written.list()) {
        return refuse(
            fill("!value takes a number (a constant scalar), a bool (a constant signal), a string (a constant "
                 "string, for !eq / !ne), or a list of numbers (a per-child weight vector), got {}",
                 diagnosed(written)));
    }
    Json::List numbers;
    for (const Json& item : *written.list()) {
        if (!is_number(item)) {
            return refuse(
                fill("!value list element {}: expected number, got {}", numbers.size(), diagnosed(item)));
        }
        numbers.push_back(as_real(item));
    }
    return numbers;
}

Result<Json> read_scalar(const TagField& field, const Json& written) {
    switch (field.type) {
        case FieldType::literal:
            return read_literal(written);
        case FieldType::positive_uint:
            return positive_integer(written);
        case FieldType::number:
            return is_number(written) ? as_real(written) : Result<Json>(refuse_type(written, "f64"));
        case FieldType::str:
        case FieldType::symbol:
        case FieldType::frequency:
            return written.text() ? written : Result<Json>(refuse_type(written, "a string"));
        default:
            throw InvariantFailure(fill("no expression has a field of the type {}", type_word(field.type)));
    }
}

Node::Value absent(const TagField& field) {
    const bool holds_part = field.type == FieldType::node || field.type == FieldType::record;
    return holds_part ? Node::Value(NodePtr()) : Node::Value(Json());
}

Result<Node::Value> left_out(const TagField& field) {
    switch (field.omitted.meaning) {
        case Omitted::required:
            return refuse(fill("missing field `{}`", field.name));
        case Omitted::absent:
            return absent(field);
        case Omitted::expression:
            return default_expression(field.omitted.tag);
        case Omitted::integer:
            return Json(static_cast<std::uint64_t>(field.omitted.value));
        default:
            return Json(field.omitted.value);
    }
}

Demand demanded_by(const TagField& field) {
    switch (field.type) {
        case FieldType::positive_uint:
        case FieldType::number:
            return Demand::number;
        case FieldType::str:
            return Demand::string;
        case FieldType::symbol:
            return Demand::symbol;
        case FieldType::frequency:
            return Demand::frequency;
        case FieldType::node_list:
        case FieldType::match_cases:
            return Demand::list;
        case FieldType::strategy:
            return Demand::table;
        default:
            return Demand::expression;
    }
}

Node::Value stand_in(const TagField& field, const Json& hole) {
    const bool has_number = field.omitted.meaning == Omitted::integer || field.omitted.meaning == Omitted::real;
    if (has_number) return *left_out(field);
    switch (field.type) {
        case FieldType::node_list:
        case FieldType::match_cases:
            return std::vector<NodePtr>();
        case FieldType::positive_uint:
            return Json(2);  // a line needs two points
        case FieldType::number:
            return Json(1.0);
        case FieldType::str:
            return Json("");
        case FieldType::symbol:
            return Json("__torvex_hole__");
        case FieldType::frequency:
            return Json("1d");
        default:
            return hole;  // nothing is built from it
    }
}

}  // namespace torvex
