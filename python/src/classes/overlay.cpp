#include "python/src/classes/market.h"

namespace torvex::python {
namespace {

std::optional<OverlayValue> value_of(PyObject* value, OverlayType type) {
    switch (type) {
        case OverlayType::Real:
            if (PyBool_Check(value)) return {};  // it would pass for a number
            return converted<double>(value);
        case OverlayType::Bool:
            return converted<bool>(value);
        case OverlayType::Str:
            if (!is_text(value)) return {};
            return SharedText(std::string(text_of(value)));
    }
    return {};
}

OverlayInfo make(Arguments& arguments) {
    const auto schema = arguments.take<SchemaPtr>();
    const auto values = arguments.take<std::vector<Ref>>();
    if (values.size() != schema->size()) {
        raise(PyExc_ValueError,
              fill("values length ({}) must match schema length ({})", values.size(), schema->size()));
    }
    std::vector<OverlayCell> cells(values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        PyObject* value = values[i].get();
        if (value == Py_None) continue;
        const OverlayType type = schema->columns()[i].type;
        cells[i] = value_of(value, type);
        if (!cells[i]) {
            raise(PyExc_ValueError, fill("overlay value at index {}: schema declared {}, got Python {}", i,
                                         type_name(type), in_quotes(type_name_of(value))));
        }
    }
    return OverlayInfo(schema, std::move(cells));
}

Ref schema(const OverlayInfo& row) { return to_python(row.schema()); }
std::vector<OverlayCell> values(const OverlayInfo& row) { return row.values(); }
std::size_t size(const OverlayInfo& row) { return row.values().size(); }
const OverlayValue* get(const OverlayInfo& row, Arguments& arguments) {
    return row.get(arguments.take<std::uint64_t>());
}
const OverlayValue* get_by_key(const OverlayInfo& row, Arguments& arguments) {
    return row.get_by_key(arguments.take<std::string_view>());
}
template <class T>
const T* get_typed(const OverlayInfo& row, Arguments& arguments) {
    return std::get_if<T>(get(row, arguments));
}
std::string write(const OverlayInfo& row) { return fill("OverlayInfo(values={})", debug(row)); }
Ref reduce(const OverlayInfo& row) { return rebuilt_by_class<OverlayInfo>(row.schema(), row.values()); }

std::string debug_cell(const OverlayCell& cell) {
    struct Write {
        std::string operator()(double value) const { return torvex::debug(value); }
        std::string operator()(bool value) const { return value ? "true" : "false"; }
        std::string operator()(const SharedText& text) const { return in_quotes(text.str()); }
    };
    return cell ? fill("Some({}({}))", type_name(type_of(*cell)), std::visit(Write(), *cell)) : "None";
}

}  // namespace

std::string debug(const OverlayInfo& row) {
    std::vector<std::string> cells;
    for (const OverlayCell& cell : row.values()) cells.push_back(debug_cell(cell));
    return fill("[{}]", joined(cells, ", "));
}

template <>
const ClassRow& class_row<OverlayInfo>() {
    static const ClassRow row = {
        .name = "OverlayInfo",
        .doc =
            "One bar's extra values, bound to a `Schema`.\n\n"
            "    columns = SchemaBuilder()\n"
            "    columns.add_real(\"funding_rate\")\n"
            "    schema = columns.finish()\n"
            "    bar = Atom(candle, OverlayInfo(schema, [0.0001]))\n"
            "    get(schema, \"funding_rate\").update(bar)\n\n"
            "`values` has one entry for each column of the schema: a float, bool or str as the column declares, or\n"
            "None where the column has no value on this bar.",
        .constructor = constructor<"schema, values", make>(),
        .methods = {method<"get", "index", get>("The value at a position, or None."),
                    method<"get_real", "index", get_typed<double>>("The float at a position, or None."),
                    method<"get_bool", "index", get_typed<bool>>("The bool at a position, or None."),
                    method<"get_str", "index", get_typed<SharedText>>("The str at a position, or None."),
                    method<"get_by_key", "key", get_by_key>("The value of a column, or None."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the row.")},
        .properties = {property<schema>("schema", "The `Schema` of the row."),
                       property<values>("values", "A new list of the values, None where there is none.")},
        .slots = {repr<write>(), length<size>()},
        .advice = "`OverlayInfo(schema, [1.5])` has the values of the columns that a `SchemaBuilder` names",
    };
    return row;
}

}  // namespace torvex::python
