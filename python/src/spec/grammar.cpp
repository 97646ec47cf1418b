// The language of strategy documents, described for editors, forms and validators.
#include "spec/grammar/grammar.h"

#include "python/src/spec/documents.h"
#include "python/src/toolkit/json.h"
#include "spec/language/node.h"

namespace torvex::python {
namespace {

Json spec_grammar(Arguments&) { return grammar_descriptor(); }
Json spec_json_schema(Arguments&) { return expression_schema(); }
Json spec_document_json_schema(Arguments&) { return document_schema(); }

// Lists of names, each under a name, in this order.
using NamesByName = std::vector<std::pair<std::string_view, std::vector<std::string_view>>>;

// The entries come in a vector, and a Python dict keeps the order of insertion, so Python sees
// them in the order in which they were collected.
Ref dict_of(const NamesByName& entries) {
    Ref dict = Ref::owned(PyDict_New());
    for (const auto& [key, names] : entries) {
        checked(PyDict_SetItem(dict.get(), to_python(key).get(), to_python(names).get()));
    }
    return dict;
}

// The groups come in the order in which their first tags appear, and the tags of one group need
// not stand together. Tags x, y and z of the groups A, B and A give {A: [x, z], B: [y]}.
RefTo<"dict[str, list[str]]"> spec_tags(Arguments&) {
    NamesByName groups;
    for (const Tag* tag : described_tags()) {
        auto group = std::ranges::find(groups, group_name(*tag), &NamesByName::value_type::first);
        // insert may move the storage of the vector, which makes older iterators invalid, so group
        // is set to the one that insert returns.
        if (group == groups.end()) group = groups.insert(group, {group_name(*tag), {}});
        group->second.push_back(tag->name);
    }
    return dict_of(groups);
}

std::vector<std::string_view> names_of(std::span<const PayloadType> types) {
    std::vector<std::string_view> names;
    std::ranges::transform(types, std::back_inserter(names), output_name);
    return names;
}

RefTo<"dict[str, list[str]]"> slot_demands(Arguments& arguments) {
    NamesByName demands;
    // The namespace has to be written out: without it, the function of the same name that this
    // line is in would be found first.
    for (const auto& [slot, types] : torvex::slot_demands(arguments.take<std::string_view>())) {
        demands.push_back({slot, names_of(types)});
    }
    return dict_of(demands);
}
Ref slot_demand(Arguments& arguments) {
    // The variables of one declaration are initialised from left to right, so the tag is taken
    // before the slot, as the signature has them.
    const auto tag = arguments.take<std::string_view>(), wanted = arguments.take<std::string_view>();
    for (const auto& [slot, types] : torvex::slot_demands(tag)) {
        // A place without listed types returns an empty list from here, which is a different
        // answer from the None below.
        if (slot == wanted) return to_python(names_of(types));
    }
    return none();
}

}  // namespace

Functions grammar_functions() {
    return {
        function<"slot_demand", "tag, slot", slot_demand>(
            "What the expression in one place of a tag may give: `slot_demand(\"ema\", \"source\")` is\n"
            "`[\"scalar\"]`. An empty list takes anything; None where the tag has no such place."),
        function<"slot_demands", "tag", slot_demands>(
            "The places of a tag that take expressions, each with what these may give."),
        function<"spec_document_json_schema", "", spec_document_json_schema>(
            "The JSON Schema of a whole strategy document, with a tag written as an object of one key."),
        function<"spec_grammar", "", spec_grammar>(
            "Every tag of strategy documents with its forms, fields, defaults and documentation.\n\n"
            "    about = {tag[\"name\"]: tag for tag in spec_grammar()[\"tags\"]}\n"
            "    about[\"ema\"][\"doc\"], about[\"ema\"][\"forms\"]"),
        function<"spec_json_schema", "", spec_json_schema>(
            "The JSON Schema of one expression, with a tag written as an object of one key."),
        function<"spec_tags", "", spec_tags>("The names of all tags, by group."),
    };
}

}  // namespace torvex::python
