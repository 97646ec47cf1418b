#include "base/text.h"
#include "base/version.h"
#include "spec/grammar/grammar.h"
#include "spec/language/field_types.h"
#include "spec/language/kinds/kinds.h"

namespace torvex {
namespace {

using Object = Json::Object;
using List = Json::List;

// --- pieces of a schema -----------------------------------------------------------------------------------

Json word(std::string_view text) { return Object{{"type", "string"}, {"const", text}}; }

// An object with these properties and no others.
struct Property {
    std::string_view name;
    Json schema;
    bool is_required = false;
};
Json closed_object(const std::vector<Property>& properties) {
    Object schemas;
    List required;
    for (const auto& [name, schema, is_required] : properties) {
        schemas.emplace(name, schema);
        if (is_required) required.push_back(name);
    }
    return Object{{"type", "object"},
                  {"additionalProperties", false},
                  {"properties", std::move(schemas)},
                  {"required", std::move(required)}};
}
Json single_key(std::string_view key, Json body) { return closed_object({{key, std::move(body), true}}); }

// An object with any one of these keys, and anything behind it.
Json one_key_of(std::span<const std::string_view> names) {
    return Object{{"type", "object"},
                  {"minProperties", 1},
                  {"maxProperties", 1},
                  {"propertyNames", Object{{"enum", List(names.begin(), names.end())}}}};
}

// --- expressions ------------------------------------------------------------------------------------------

// What may stand for a value until the document is loaded.
constexpr std::string_view kPlaceholders[] = {"equal_weight", "param", "undefined", "import", "slot"};

Json schema_of(const WrittenField& field) { return row_of(field.type).schema(field); }

Json default_value(const Omitted& omitted) {
    if (omitted.meaning == Omitted::expression) return omitted.tag.substr(1);
    if (omitted.meaning == Omitted::integer) return static_cast<std::uint64_t>(omitted.value);
    return omitted.value;
}

Json field_schema(const WrittenField& field) {
    const Json plain = schema_of(field);
    if (!plain.object()) return plain;
    Object schema = *plain.object();
    if (!field.doc.empty()) schema.emplace("description", field.doc);
    const bool has_default =
        field.omitted.meaning != Omitted::absent && field.omitted.meaning != Omitted::required;
    if (has_default) schema.emplace("default", default_value(field.omitted));
    return schema;
}

Json form_schema(std::string_view name, const Form& form) {
    if (form.shape == Form::seq || form.shape == Form::newtype) {
        return single_key(name, schema_of(form.fields()[0]));
    }
    std::vector<Property> properties;
    bool needs_fields = false;
    for (const WrittenField& field : form.fields()) {
        const bool is_required = field.omitted.meaning == Omitted::required;
        properties.push_back({field.name, field_schema(field), is_required});
        needs_fields |= is_required;
    }
    if (needs_fields) return single_key(name, closed_object(properties));
    // Nothing has to stand behind the tag.
    const Json body = form.shape == Form::unit ? Object{{"type", "object"}, {"additionalProperties", false}}
                                               : *closed_object(properties).object();
    return Object{{"oneOf", List{word(name), single_key(name, Object{{"oneOf", List{typed("null"), body}}})}}};
}

Json tag_schema(const Tag& tag) {
    if (!tag.other_form) return form_schema(tag.name, tag.form);
    return Object{{"anyOf", List{form_schema(tag.name, tag.form), form_schema(tag.name, *tag.other_form)}}};
}

// What is written like an expression, and is none.
Json one_of(Kind kind) {
    List rules;
    for (const Tag* tag : described_tags()) {
        if (tag->kind == kind) rules.push_back(tag_schema(*tag));
    }
    return Object{{"oneOf", std::move(rules)}};
}

Object expression_definitions() {
    List nodes;
    for (const Tag* tag : described_tags()) {
        if (group_name(*tag) == "node") nodes.push_back(tag_schema(*tag));
    }
    nodes.insert(nodes.end(), {typed("number"), typed("boolean"), list_of(typed("number"))});
    for (const std::string_view name : kPlaceholders) {
        nodes.push_back(word(name));
        nodes.push_back(single_key(name, true));
    }
    const Json pattern = Object{{"oneOf", List{typed("number"), typed("string")}}};
    return {{"node", Object{{"oneOf", std::move(nodes)}}},
            {"selection", one_of(Kind::selection)},
            {"placeholder", one_key_of(kPlaceholders)},
            {"match_case", closed_object({{"when", pattern, true}, {"value", defined("node"), true}})},
            {"strategy", true}};
}

// --- documents --------------------------------------------------------------------------------------------

// Each record within a record has a definition of its own.
Json define(const RecordRow& record, Object& definitions) {
    std::vector<Property> properties;
    for (const WrittenField& field : record.fields) {
        if (field.record) definitions.emplace(field.record->definition, define(*field.record, definitions));
        properties.push_back({field.name, schema_of(field), field.omitted.meaning == Omitted::required});
    }
    return closed_object(properties);
}

Object document_definitions() {
    Object definitions{{"universe", one_of(Kind::universe)}, {"preset", one_key_of(kPresets)}};
    for (const StrategyRow* kind : strategy_rows()) {
        definitions.emplace(kind->fields.definition, define(kind->fields, definitions));
    }
    return definitions;
}

Object heading(std::string_view file, std::string_view title, std::string_view comment) {
    return {{"$schema", "https://json-schema.org/draft/2020-12/schema"},
            {"$id", fill("https://docs.torvex.example/spec/{}/{}.schema.json", kVersion, file)},
            {"title", title},
            {"$comment", comment}};
}

}  // namespace

Json expression_schema() {
    Object schema = heading(
        "node", "torvex spec expression",
        "Validates a torvex expression as JSON (single-key {tag: body} objects + bare-literal shorthands + "
        "placeholders), not as YAML with !tags. Structure only; `check_spec` checks the types.");
    schema.emplace("$ref", "#/$defs/node");
    schema.emplace("$defs", expression_definitions());
    return schema;
}

Json document_schema() {
    Object schema = heading(
        "document", "torvex spec document",
        "Validates a whole torvex strategy document as JSON. Shape is an anyOf over "
        "single/pairs/basket/multi/portfolio plus the top-level preset spelling: a document that omits the "
        "optional `root:` is both a single and a multi, so the shape comes from the caller (`kind=`), not the "
        "document. Structure only.");
    List kinds;
    for (const StrategyRow* kind : strategy_rows()) kinds.push_back(defined(kind->fields.definition));
    kinds.push_back(defined("preset"));
    schema.emplace("anyOf", std::move(kinds));
    Object definitions = expression_definitions();
    definitions.merge(document_definitions());
    schema.emplace("$defs", std::move(definitions));
    return schema;
}

}  // namespace torvex
