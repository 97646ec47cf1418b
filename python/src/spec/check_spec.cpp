// check_spec(): what is wrong in a document, and what its open placeholders have to be.
#include "python/src/spec/documents.h"

namespace torvex::python {
namespace {

// --- SpecHole ---------------------------------------------------------------------------------------------

std::vector<std::string_view> names_of(const auto& demands) {
    // Keeps the order and the repeats of the demands. required_type counts these names, so a
    // repeated one would count twice.
    std::vector<std::string_view> names;
    std::ranges::transform(demands, std::back_inserter(names), demand_name);
    return names;
}

const std::string& name(const SpecHole& hole) { return hole.mark.name; }
std::string_view origin(const SpecHole& hole) { return origin_name(hole.mark.origin); }
std::vector<std::string_view> demanded(const SpecHole& hole) { return names_of(hole.finding.demanded()); }
std::vector<std::string_view> used(const SpecHole& hole) { return names_of(hole.finding.used); }
std::optional<std::string_view> declared(const SpecHole& hole) {
    // An empty optional may not be dereferenced, so a placeholder without a declared type leaves
    // here.
    if (!hole.finding.declared) return {};
    return type_name(*hole.finding.declared);
}
// Settles on one type, with the author's declaration first, then a single demanded name, then a
// single used one. A list with several names or none passes the question on. With nothing
// declared, nothing demanded and "expression" as the one use, the answer is "expression"; with two
// names in both lists it is empty.
std::optional<std::string_view> required_type(const SpecHole& hole) {
    if (const auto type = declared(hole)) return type;
    for (const auto& types : {demanded(hole), used(hole)}) {
        if (types.size() == 1) return types[0];
    }
    return {};
}
// The type is wrapped in Some(...) in this text, while the property of the same name gives the
// bare string.
std::string write_hole(const SpecHole& hole) {
    const auto type = required_type(hole);
    return fill("SpecHole(name={}, origin={}, required_type={})", in_quotes(name(hole)),
                in_quotes(origin(hole)), type ? fill("Some({})", in_quotes(*type)) : "None");
}

// --- SpecCheck --------------------------------------------------------------------------------------------

std::string_view kind(const DocumentCheck& check) { return kind_name(check.kind); }
std::vector<std::string> reads(const DocumentCheck& check) { return {check.reads.begin(), check.reads.end()}; }
// Joins the marks with their findings into the objects that Python sees. The list is built anew at
// each call and holds copies, so changing it leaves the check as it is.
std::vector<SpecHole> holes(const DocumentCheck& check) {
    std::vector<SpecHole> holes;
    for (const auto& [mark, finding] : check.holes.findings()) holes.push_back({mark, finding});
    return holes;
}
RefTo<"dict"> param_types(const DocumentCheck& check) {
    Ref types = Ref::owned(PyDict_New());
    for (const SpecHole& hole : holes(check)) {
        // An undefined placeholder is named by its place and not by a key that params could fill,
        // so it stays out of this dict.
        if (hole.mark.origin != Origin::param) continue;
        // A param without a clear type keeps its entry, with None as the value, so the keys still
        // tell which values are open.
        checked(PyDict_SetItem(types.get(), to_python(name(hole)).get(), to_python(required_type(hole)).get()));
    }
    return types;
}
// Gives the number of findings and not the holes themselves, which keeps the text short.
std::string write(const DocumentCheck& check) {
    return fill("SpecCheck(kind={}, holes={}, built={})", in_quotes(kind(check)), check.holes.findings().size(),
                check.is_built ? "true" : "false");
}

// take_document raises for text that cannot be loaded. What is wrong beyond that comes back from
// check_document as a failed Result, which the last line raises. Open placeholders are no failure:
// they are part of the check that is returned. given has to last until the end, since the error is
// raised against its written text.
DocumentCheck check_spec(Arguments& arguments) {
    const GivenDocument given = take_document(arguments);
    Result<DocumentCheck> check = check_document(given.loaded, given.kind, given.params);
    if (!check) check = within("checking strategy: ", std::move(check));
    return value_or_spec_error(std::move(check), given.written);
}

}  // namespace

Functions check_functions() {
    return {function<"check_spec", kDocumentParameters, check_spec>(
        "Tell what is wrong in a strategy document, and what its open placeholders have to be.\n\n"
        "    >>> check_spec(\"!ma_crossover {root: BTC, fast: 10, slow: !param SLOW}\").param_types\n"
        "    {'SLOW': 'number'}\n\n"
        "It takes what `load_spec` takes. Raises a `SpecError` for what is wrong; a placeholder without a value\n"
        "is not.")};
}

// The row is built at the first call and lives until the program ends, so the reference stays
// valid for callers that keep it.
template <>
const ClassRow& class_row<DocumentCheck>() {
    static const ClassRow row = {
        .name = "SpecCheck",
        .doc = "What `check_spec` found out about a document in which nothing is wrong.",
        .properties =
            {property<kind>("kind", "The kind of document that it was checked as."),
             property<&DocumentCheck::is_built>(
                 "built",
                 "Whether a strategy was built from it too, which needs its root and all its expressions."),
             property<holes>("holes", "A `SpecHole` for each placeholder without a value."),
             property<reads>("reads", "The symbols that its expressions `!pick`, beside those it trades."),
             property<param_types>(
                 "param_types",
                 "What each open `!param` has to be, by its name; None where that is not clear.")},
        .slots = {repr<write>()},
    };
    return row;
}

template <>
const ClassRow& class_row<SpecHole>() {
    static const ClassRow row = {
        .name = "SpecHole",
        .doc = "A placeholder without a value.",
        .properties = {property<name>("name", "The key for `params`, or the place of an `!undefined`."),
                       property<origin>("origin", "\"param\" or \"undefined\"."),
                       property<declared>("declared", "The type that the author declared, or None."),
                       property<demanded>("demanded",
                                          "What its places need it to be: \"number\", \"symbol\" and so on."),
                       property<used>("used", "The same, with \"expression\" where it stands for a whole one."),
                       property<required_type>("required_type",
                                               "What it has to be, or None where that is not clear.")},
        .slots = {repr<write_hole>()},
    };
    return row;
}

}  // namespace torvex::python
