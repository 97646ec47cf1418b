// Readers of the extra columns that atoms carry.
#include "python/src/constructors/families.h"
#include "runtime/leaves/get.h"

namespace torvex::python {
namespace {

// Builds handles that read an extra column of atoms by its key. Every constructor goes through
// Column, which takes schema, key and source, and refuses an unknown key when the handle is made,
// not on the first bar. The typed constructors state which type they expect, while `get` lets the
// column's own type choose the handle.
[[noreturn]] void raise_unknown_key(const Schema& schema, std::string_view key) {
    std::vector<std::string> keys;
    for (const auto& column : schema.columns()) keys.push_back(column.key);
    raise(PyExc_ValueError,
          keys.empty()
              ? fill("unknown overlay key {}: no columns registered on this schema", in_quotes(key))
              : fill("unknown overlay key {}. Registered columns: {}", in_quotes(key), joined(keys, ", ")));
}

struct Column {
    explicit Column(Arguments& arguments)
        : schema(arguments.take<SchemaPtr>()),
          key(arguments.take<std::string_view>()),
          atoms(atoms_of(take_atoms(arguments))) {
        // reader() dereferences the result of index_of without a test of its own and relies on
        // this check.
        if (!schema->index_of(key)) raise_unknown_key(*schema, key);
    }
    // Atoms must carry the very schema. But a series out of snapshots can be joined of several, which have columns
    // of their own: there the name counts.
    AnyGet reader() const {
        const bool is_picked = root_of(atoms) == Root::snapshot;
        return reader_of(schema->columns()[*schema->index_of(key)], is_picked ? SchemaPtr() : schema);
    }
    // Raises unless the column is of that type.
    template <class T>
    Carrier<T> reader(OverlayType type) {
        (void)value_or_raise(resolve(*schema, key, type));
        return over(make_operator(std::get<Get<T>>(reader())), std::move(atoms));
    }

    // Members are initialised in the order of their declaration, so these three must stay in the
    // order of the Python signature.
    SchemaPtr schema;
    // Only a view: the text is owned elsewhere, so a Column is meant to live no longer than the
    // call that made it.
    std::string_view key;
    AnyAtomSource atoms;
};

// In each of these three the C++ type and the OverlayType must name the same kind of column, since
// resolve tests the one and std::get the other.
AnySource get_real(Arguments& arguments) { return Column(arguments).reader<double>(OverlayType::Real); }
AnySignal get_bool(Arguments& arguments) { return Column(arguments).reader<bool>(OverlayType::Bool); }
AnyStrSource get_str(Arguments& arguments) { return Column(arguments).reader<SharedText>(OverlayType::Str); }

Ref get(Arguments& arguments) {
    Column column(arguments);
    // The reader is made before visit runs the lambda, so the root of the atoms is looked up
    // before they are moved out.
    return std::visit(
        [&](auto reader) { return to_python(over(make_operator(std::move(reader)), std::move(column.atoms))); },
        column.reader());
}

}  // namespace

Functions overlay_functions() {
    return {
        function<"get", "schema, key, source=None", get>(
            "Reads one overlay column of the atoms that carry `schema`.\n\n"
            "The column's type decides what comes back: an `Indicator`, a `Signal` or a\n"
            "`StrSource`. Over a `pick()` the column is read by its name, whichever schema it is in."),
        function<"get_real", "schema, key, source=None", get_real>("Reads an overlay column of floats."),
        function<"get_bool", "schema, key, source=None", get_bool>("Reads an overlay column of bools."),
        function<"get_str", "schema, key, source=None", get_str>("Reads an overlay column of texts."),
    };
}

}  // namespace torvex::python
