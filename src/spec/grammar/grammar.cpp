#include "spec/grammar/grammar.h"

#include "spec/language/field_types.h"
#include "spec/language/tags/families.h"

namespace torvex {
namespace {

Json text_or_null(std::string_view text) { return text.empty() ? Json() : Json(text); }

Json default_of(const Omitted& omitted) {
    switch (omitted.meaning) {
        case Omitted::expression:
            return Json::Object{{"expr", omitted.tag}};
        case Omitted::integer:
            return Json::Object{{"literal", static_cast<std::uint64_t>(omitted.value)}};
        case Omitted::real:
            return Json::Object{{"literal", omitted.value}};
        default:
            return {};
    }
}

// What a place takes, if expressions go there.
void describe_slot(const char* key, const WrittenField& field, Json::Object& description) {
    if (field.slot == Slot::none) return;
    Json::List types;
    for (const PayloadType type : admitted(field.slot)) types.push_back(output_name(type));
    description.emplace(key, std::move(types));
}

Json describe(const WrittenField& field) {
    Json::Object description{{"name", field.name},
                             {"type", row_of(field.type).word},
                             {"required", field.omitted.meaning == Omitted::required},
                             {"default", default_of(field.omitted)},
                             {"doc", text_or_null(field.doc)}};
    describe_slot("node_output", field, description);
    return description;
}

Json describe(const Form& form) {
    static constexpr std::string_view shapes[] = {"map", "unit", "newtype", "seq"};
    Json::Object description{{"shape", shapes[form.shape]}, {"fields", Json::List()}, {"payload", nullptr}};
    if (form.shape == Form::map) {
        Json::List fields;
        for (const WrittenField& field : form.fields()) fields.push_back(describe(field));
        description["fields"] = std::move(fields);
    } else if (form.shape != Form::unit) {
        description["payload"] = row_of(form.fields()[0].type).word;
        describe_slot("payload_output", form.fields()[0], description);
    }
    if (!form.scope.empty()) description.emplace("scope", form.scope);
    if (!form.doc.empty()) description.emplace("doc", form.doc);
    return description;
}

Json describe(const Tag& tag) {
    Json::List forms;
    forms.push_back(describe(tag.form));
    if (tag.other_form) forms.push_back(describe(*tag.other_form));
    return Json::Object{{"name", tag.name},
                        {"group", group_name(tag)},
                        {"kind", kind_name(tag.kind)},
                        {"forms", std::move(forms)},
                        {"output", tag.yields.described},
                        {"projections", Json::List()},
                        {"category", tag.category},
                        {"doc", tag.doc},
                        {"since", tag.since},
                        {"host_affecting", tag.touches_host}};
}

}  // namespace

std::vector<const Tag*> described_tags() {
    std::vector<const Tag*> tags(expression_tags().begin(), expression_tags().end());
    for (const Tag& tag : vocabulary_tags()) {
        if (tag.kind != Kind::policy) tags.push_back(&tag);  // a word in a single place
    }
    return tags;
}

std::string_view group_name(const Tag& tag) {
    return tag.kind <= Kind::predicate ? "node" : kind_name(tag.kind);
}

std::string_view output_name(PayloadType type) {
    static constexpr std::string_view names[] = {"scalar", "bool", "atom", "candle", "str", "time", "snapshot"};
    return names[static_cast<std::size_t>(type)];
}

Json grammar_descriptor() {
    Json::List tags;
    for (const Tag* tag : described_tags()) tags.push_back(describe(*tag));
    return Json::Object{{"schema_version", 7}, {"tags", std::move(tags)}};
}

}  // namespace torvex
