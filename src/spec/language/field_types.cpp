#include "spec/language/field_types.h"

#include "base/text.h"
#include "spec/document/placeholders.h"
#include "spec/document/rewrite.h"
#include "spec/document/root.h"
#include "spec/language/advice.h"
#include "spec/language/reader.h"

namespace torvex {
namespace {

// --- reading ----------------------------------------------------------------------------------------------

Result<FieldValue> read_node(const Reader& reader, const WrittenField&, const Json& written) {
    return reader.expression(written);
}
Result<FieldValue> read_typed_node(const Reader& reader, const WrittenField& field, const Json& written) {
    return reader.expression(written, admitted(field.slot)[0]);
}
Result<FieldValue> read_record(const Reader& reader, const WrittenField& field, const Json& written) {
    return reader.record(*field.record, written);
}
Result<FieldValue> read_strategy(const Reader& reader, const WrittenField&, const Json& written) {
    return reader.strategy(written, detect_embedded_kind(written));
}
template <Kind kind>
Result<FieldValue> read_rule(const Reader& reader, const WrittenField&, const Json& written) {
    return reader.rule(written, kind);
}
Result<FieldValue> read_root(const Reader& reader, const WrittenField&, const Json& written) {
    return reader.root(written);
}
Result<FieldValue> read_literal(const Reader& reader, const WrittenField&, const Json& written) {
    return reader.literal(written);
}
Result<FieldValue> read_anything(const Reader&, const WrittenField&, const Json& written) { return written; }

template <class Part>
Result<FieldValue> list(const Json& written, auto read) {
    std::vector<Part> parts;
    if (written.is_null()) return parts;
    if (!written.list()) return refuse_type(written, "a sequence");
    for (const Json& item : *written.list()) {
        Result<Part> part = read(item);
        if (!part) return within_key(fill("[{}]", parts.size()), std::move(part));
        parts.push_back(std::move(*part));
    }
    return parts;
}
Result<FieldValue> read_nodes(const Reader& reader, const WrittenField&, const Json& written) {
    return list<NodePtr>(written, [&](const Json& item) { return reader.expression(item); });
}
Result<FieldValue> read_records(const Reader& reader, const WrittenField& field, const Json& written) {
    return list<RecordPtr>(written, [&](const Json& item) { return reader.record(*field.record, item); });
}
Result<FieldValue> read_children(const Reader& reader, const WrittenField& field, const Json& written) {
    if (written.is_null()) return refuse(invalid_type(written, "a sequence"));
    return read_records(reader, field, written);
}

Result<FieldValue> whole_number(const Json& written, std::uint64_t least, std::string_view expected) {
    if (written.unsigned_integer() && *written.unsigned_integer() >= least) return written;
    if (written.unsigned_integer() || written.negative_integer())
        return refuse(invalid_value(written, expected));
    return refuse_type(written, expected);
}
Result<FieldValue> read_positive_uint(const Reader&, const WrittenField&, const Json& written) {
    return whole_number(written, 1, "a positive integer");
}
Result<FieldValue> read_uint(const Reader&, const WrittenField&, const Json& written) {
    return whole_number(written, 0, "a whole number from 0 up");
}
Result<FieldValue> read_number(const Reader&, const WrittenField&, const Json& written) {
    const std::optional<double> number = number_in(written);
    if (!number) return refuse_type(written, "f64");
    return Json(*number);
}
Result<FieldValue> read_text(const Reader&, const WrittenField&, const Json& written) {
    if (written.text()) return written;
    std::unexpected<Refusal> refused = refuse_type(written, "a string");
    const bool is_scalar = !written.is_null() && !written.object() && !written.list();
    return is_scalar ? std::unexpected(std::move(refused.error()).noting(kNeedsQuotes)) : refused;
}
Result<FieldValue> read_boolean(const Reader&, const WrittenField&, const Json& written) {
    if (!written.boolean()) return refuse_type(written, "a boolean");
    return written;
}
Result<FieldValue> read_symbols(const Reader& reader, const WrittenField&, const Json& written) {
    if (!written.list()) return refuse_type(written, "a sequence");
    Json::List symbols;
    for (const Json& item : *written.list()) {
        Result<FieldValue> symbol = reader.value({"symbol", FieldType::symbol, Omitted::required, {}}, item);
        if (!symbol) return symbol;
        symbols.push_back(std::get<Json>(std::move(*symbol)));
    }
    return Json(std::move(symbols));
}

// Weights by their short names: !fixed [2, 1], !equal_weight, [2, 1].
Json weights_in_full(const Json& written) {
    const auto constant = [](const Json& value) -> Json { return Json::Object{{"value", value}}; };
    const auto* tag = sole_member(written);
    const std::string* name = tag ? &tag->first : written.text();
    if (!name) return written.object() ? written : constant(written);
    if (*name == "equal_weight") return constant(1.0);
    return tag && *name == "fixed" ? constant(tag->second) : written;
}
Result<FieldValue> read_weights(const Reader& reader, const WrittenField& field, const Json& written) {
    const WrittenField expression{field.name, FieldType::node, Omitted::required, {}, Slot::none, nullptr,
                                  true};
    return reader.value(expression, weights_in_full(written));
}

// For what stands beside expressions, and is only described.
Result<FieldValue> read_nothing(const Reader&, const WrittenField& field, const Json&) {
    throw InvariantFailure(fill("the field `{}` is described, but not read", field.name));
}

// --- schemas ----------------------------------------------------------------------------------------------

Json or_placeholder(Json schema) {
    return Json::Object{{"anyOf", Json::List{std::move(schema), defined("placeholder")}}};
}
Json whole(int least) { return Json::Object{{"type", "integer"}, {"minimum", least}}; }
Json text_of(std::string_view format) { return Json::Object{{"type", "string"}, {"format", format}}; }

Json literal_schema(const WrittenField&) {
    return Json::Object{
        {"oneOf", Json::List{typed("number"), typed("string"), typed("boolean"), list_of(typed("number"))}}};
}
Json root_schema(const WrittenField& field) {
    const RootKey& root = field.name == kRoot.key ? kRoot : field.name == kLeft.key ? kLeft : kRight;
    return Json::Object{
        {"anyOf", Json::List{typed("string"), defined("node")}},
        {"default", root.default_tree()},
        {"$comment",
         fill("The traded series: a bare symbol, or `!pick { symbol, freq }`. Optional — omitted, it reads "
              "`!pick { symbol: !param {}, freq: !param {} }`, and an unset placeholder drops its key.",
              root.symbol_param, kFrequencyParam)}};
}

Json children_schema(const WrittenField& field) {
    return Json::Object{{"type", "array"}, {"items", defined(field.record->definition)}, {"minItems", 1}};
}
// Beside expressions, weights may be listed child by child.
Json weights_schema(const WrittenField&) {
    const Json fixed = Json::Object{{"type", "object"},
                                    {"additionalProperties", false},
                                    {"properties", Json::Object{{"fixed", list_of(typed("number"))}}},
                                    {"required", Json::List{"fixed"}}};
    return Json::Object{{"anyOf", Json::List{defined("node"), fixed}}};
}

Json notes_schema(const WrittenField&) {
    return Json::Object{{"$comment", "Free-form metadata; torvex never interprets it."}};
}

constexpr std::optional<Demand> kAsksItself;  // what looks for placeholders by itself, if at all

// In the order of FieldType.
constexpr FieldTypeRow kRows[] = {
    {FieldType::node, "node", read_node, kAsksItself, "", [](const WrittenField&) { return defined("node"); }},
    {FieldType::typed_node, "node", read_typed_node, kAsksItself, "",
     [](const WrittenField&) { return defined("node"); }},
    {FieldType::node_list, "node_list", read_nodes, Demand::list, "[]",
     [](const WrittenField&) { return list_of(defined("node")); }},
    {FieldType::record, "record", read_record, kAsksItself, "",
     [](const WrittenField& field) { return defined(field.record->definition); }},
    {FieldType::record_list, "match_cases", read_records, Demand::list, "[]",
     [](const WrittenField& field) { return list_of(defined(field.record->definition)); }},
    {FieldType::strategy, "strategy", read_strategy, Demand::table, "",
     [](const WrittenField&) { return defined("strategy"); }},
    {FieldType::children, "children", read_children, Demand::list, "", children_schema},
    {FieldType::child_strategy, "strategy", read_strategy, Demand::table, "",
     [](const WrittenField&) -> Json {
         return Json::Object{{"type", "object"}, {"minProperties", 1}};
     }},
    {FieldType::weights, "node", read_weights, kAsksItself, "", weights_schema},
    {FieldType::selection, "selection", read_rule<Kind::selection>, Demand::table, R"("everything")",
     [](const WrittenField&) { return defined("selection"); }},
    {FieldType::universe, "universe", read_rule<Kind::universe>, Demand::table, R"({"any_of": []})",
     [](const WrittenField&) { return defined("universe"); }},
    {FieldType::policy, "policy", read_rule<Kind::policy>, Demand::string, R"("proportional")",
     [](const WrittenField&) { return Json(true); }},
    {FieldType::literal, "literal", read_literal, Demand::expression, "", literal_schema},
    // A line needs two points.
    {FieldType::positive_uint, "positive_uint", read_positive_uint, Demand::number, "2",
     [](const WrittenField&) { return or_placeholder(whole(1)); }},
    {FieldType::uint, "uint", read_uint, Demand::number, "1",
     [](const WrittenField&) { return or_placeholder(whole(0)); }},
    {FieldType::number, "number", read_number, Demand::number, "1.0",
     [](const WrittenField&) { return or_placeholder(typed("number")); }},
    {FieldType::boolean, "boolean", read_boolean, Demand::boolean, "false",
     [](const WrittenField&) { return typed("boolean"); }},
    {FieldType::str, "str", read_text, Demand::string, R"("")",
     [](const WrittenField&) { return or_placeholder(typed("string")); }},
    {FieldType::label, "str", read_text, Demand::string, R"("")",
     [](const WrittenField&) { return typed("string"); }},
    {FieldType::symbol, "symbol", read_text, Demand::symbol, R"("__torvex_hole__")",
     [](const WrittenField&) { return or_placeholder(text_of("symbol")); }},
    {FieldType::frequency, "frequency", read_text, Demand::frequency, R"("1d")",
     [](const WrittenField&) { return or_placeholder(text_of("frequency")); }},
    {FieldType::number_list, "number_list", read_nothing, kAsksItself, "",
     [](const WrittenField&) { return list_of(typed("number")); }},
    {FieldType::symbol_list, "symbol_list", read_symbols, Demand::list, "[]",
     [](const WrittenField&) { return list_of(text_of("symbol")); }},
    {FieldType::root, "root", read_root, kAsksItself, "", root_schema},
    {FieldType::other, "other", read_anything, kAsksItself, "", notes_schema},
};
static_assert([] {
    std::size_t place = 0;
    return std::ranges::all_of(kRows,
                               [&](const FieldTypeRow& row) { return row.type == FieldType(place++); }) &&
           place == std::size_t(FieldType::other) + 1;
}());

}  // namespace

const FieldTypeRow& row_of(FieldType type) { return kRows[static_cast<std::size_t>(type)]; }

std::unexpected<Refusal> refuse_type(const Json& found, std::string_view expected) {
    return refuse(found.is_null() ? fill("invalid type: unit value, expected {}", expected)
                                  : invalid_type(found, expected));
}

Json defined(std::string_view name) { return Json::Object{{"$ref", fill("#/$defs/{}", name)}}; }
Json typed(std::string_view type) { return Json::Object{{"type", type}}; }
Json list_of(Json items) { return Json::Object{{"type", "array"}, {"items", std::move(items)}}; }

}  // namespace torvex
