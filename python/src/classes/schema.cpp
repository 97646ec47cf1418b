#include <algorithm>

#include "python/src/classes/market.h"

namespace torvex::python {
namespace {

struct TypeText {
    OverlayType type;
    const char* text;
};
constexpr TypeText kTypes[] = {
    {OverlayType::Real, "real"}, {OverlayType::Bool, "bool"}, {OverlayType::Str, "str"}};

const char* text_of_type(OverlayType type) { return kTypes[static_cast<std::size_t>(type)].text; }
std::optional<std::string> text_of_type(std::optional<OverlayType> type) {
    return type ? std::optional<std::string>(text_of_type(*type)) : std::nullopt;
}

std::vector<std::string> column_texts(const Schema& schema) {
    std::vector<std::string> texts;
    for (const auto& column : schema.columns()) {
        texts.push_back(fill("{}:{}", column.key, text_of_type(column.type)));
    }
    return texts;
}

// --- Schema -----------------------------------------------------------------------------------------------

std::vector<std::string> keys(const SchemaPtr& schema) {
    std::vector<std::string> keys;
    for (const auto& column : schema->columns()) keys.push_back(column.key);
    return keys;
}
std::size_t size(const SchemaPtr& schema) { return schema->size(); }
std::optional<std::size_t> index_of(const SchemaPtr& schema, Arguments& arguments) {
    return schema->index_of(arguments.take<std::string_view>());
}
std::optional<std::string> type_of(const SchemaPtr& schema, Arguments& arguments) {
    return text_of_type(schema->type_of(arguments.take<std::uint64_t>()));
}
std::optional<std::string> type_of_key(const SchemaPtr& schema, Arguments& arguments) {
    return text_of_type(schema->type_of_key(arguments.take<std::string_view>()));
}
int contains(PyObject* self, PyObject* key) {
    return (*Shared<SchemaPtr>(self))->index_of(argument_as<std::string_view>(key, "key")).has_value();
}
std::string write(const SchemaPtr& schema) {
    std::vector<std::string> columns = column_texts(*schema);
    std::ranges::transform(columns, columns.begin(), in_quotes);
    return fill("Schema(columns=[{}])", joined(columns, ", "));
}
Ref reduce(const SchemaPtr& schema) {
    std::vector<std::string> types;
    for (const auto& column : schema->columns()) types.push_back(text_of_type(column.type));
    return rebuilt_by("_rebuild_schema", keys(schema), types);
}

// --- SchemaBuilder ----------------------------------------------------------------------------------------

OpenSchema make_builder(Arguments&) { return SchemaBuilder(); }

auto& open(auto& builder) {
    if (!builder) raise(PyExc_ValueError, "SchemaBuilder has already been finished");
    return *builder;
}

std::size_t add_column(SchemaBuilder& builder, std::string_view key, OverlayType type) {
    try {
        return builder.add_typed(key, type);
    } catch (const InvariantFailure& conflict) {
        raise(PyExc_ValueError, conflict.what());  // here it is the caller who registers a key twice
    }
}

template <OverlayType type>
std::size_t add(OpenSchema& builder, Arguments& arguments) {
    const auto key = arguments.take<std::string_view>();
    return add_column(open(builder), key, type);
}
Ref finish(OpenSchema& builder) {
    const SchemaPtr schema = std::move(open(builder)).finish();
    builder.reset();
    return to_python(schema);
}
std::size_t builder_size(const OpenSchema& builder) { return open(builder).size(); }
std::string write_builder(const OpenSchema& builder) {
    return builder ? fill("SchemaBuilder(len={})", builder->size()) : "SchemaBuilder(finished)";
}

}  // namespace

Ref rebuild_schema(Arguments& arguments) {
    const auto keys = arguments.take<std::vector<std::string>>(),
               types = arguments.take<std::vector<std::string>>();
    if (keys.size() != types.size()) {
        raise(PyExc_ValueError, "_rebuild_schema: keys and types must be the same length");
    }
    SchemaBuilder builder;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto known = std::ranges::find(kTypes, types[i], &TypeText::text);
        if (known == std::end(kTypes)) {
            raise(PyExc_ValueError, fill("_rebuild_schema: unknown column type {} (expected real/bool/str)",
                                         in_quotes(types[i])));
        }
        add_column(builder, keys[i], known->type);
    }
    return to_python(std::move(builder).finish());
}

template <>
const ClassRow& class_row<SchemaPtr>() {
    static const ClassRow row = {
        .name = "Schema",
        .doc =
            "The columns that an `OverlayInfo` has values for.\n\n"
            "An immutable list of names, each with its type \"real\", \"bool\" or \"str\". Build one with a\n"
            "`SchemaBuilder`; readers such as `get()` read the rows whose schema has the same columns.",
        .methods = {method<"keys", "", keys>("The column names, in order."),
                    method<"index_of", "key", index_of>("The position of a column, or None."),
                    method<"type_of", "index", type_of>("The type of the column at a position, or None."),
                    method<"type_of_key", "key", type_of_key>("The type of a column, or None."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the schema.")},
        .slots = {repr<write>(), length<size>(), iterator<keys>(), slot<contains>(Py_sq_contains)},
    };
    return row;
}

template <>
const ClassRow& class_row<OpenSchema>() {
    static const ClassRow row = {
        .name = "SchemaBuilder",
        .doc =
            "Collects typed columns and freezes them into a `Schema`.\n\n"
            "Adding a column again gives its position and changes nothing. `add()` is `add_real()` under the name\n"
            "that older callers use.",
        .constructor = constructor<"", make_builder>(),
        .methods =
            {method<"add_real", "key", add<OverlayType::Real>>("Add a column of floats; returns its position."),
             method<"add_bool", "key", add<OverlayType::Bool>>("Add a column of bools; returns its position."),
             method<"add_str", "key", add<OverlayType::Str>>("Add a column of texts; returns its position."),
             method<"add", "key", add<OverlayType::Real>>("The same as `add_real(key)`."),
             method<"finish", "", finish>("Freeze the columns into a `Schema`. Works once.")},
        .slots = {repr<write_builder>(), length<builder_size>()},
    };
    return row;
}

}  // namespace torvex::python
