/*
 * Builds Python classes from the ClassRow tables that describe them. make_class turns a row's
 * methods and properties into the arrays that CPython reads, adding the type of what comes back to
 * each doc text, and passes them on as slots of a type spec. What the interpreter goes on pointing
 * to is allocated with new and deliberately never freed.
 */
#include "python/src/toolkit/classes.h"

namespace torvex::python {
namespace {

// A text with its last line: the class of what comes back, which is empty where it depends on the value.
const char* with_type(const char* prose, const std::string& type) {
    if (type.empty()) return prose;
    const std::string_view before = prose ? prose : "";
    // "The folds." with type "list" becomes "The folds.\n-> list"; without prose only "-> list" is
    // left.
    return (new std::string(fill("{}{}-> {}", before, before.empty() ? "" : "\n", type)))->c_str();
}

// The interpreter keeps pointers into its tables for the life of the class.
template <class Row>
auto* kept(const std::vector<Row>& rows) {
    auto& entries = *new std::vector<decltype(entry_of(rows.front()))>();
    for (const Row& row : rows) entries.push_back(entry_of(row));
    // The zeroed entry ends the table for CPython, so no rows still make a valid one. It must be
    // added before data() is taken, as growing may move the array.
    entries.push_back({});
    return entries.data();
}

struct Absent {
    const char *name, *advice;
};
PyObject* refuse_absent(PyObject* self, void* row) {
    // The pointer is the closure that absent() stored in the property's last field, hence the
    // cast.
    const auto& [name, advice] = *static_cast<const Absent*>(row);
    const Ref module = attribute(reinterpret_cast<PyObject*>(Py_TYPE(self)), "__module__");
    raise_with_notes(
        PyExc_AttributeError,
        fill("'{}.{}' object has no attribute '{}'", text_of(module.get()), type_name_of(self), name),
        {advice});
}

}  // namespace

const char* documented(std::string_view name, std::string_view parameters, std::string_view prose) {
    // CPython splits a doc at "--" and a blank line, and takes what precedes it as the signature.
    return (new std::string(fill("{}({})\n--\n\n{}", name, parameters, prose)))->c_str();
}

PyMethodDef entry_of(const Callable& callable) {
    PyMethodDef entry = callable;
    entry.ml_doc = with_type(entry.ml_doc, callable.type());
    return entry;
}

PyGetSetDef entry_of(const Property& property) {
    PyGetSetDef entry = property;
    entry.doc = with_type(entry.doc, property.type());
    return entry;
}

void raise_not_constructible(const ClassRow& row) {
    std::vector<std::string> notes;
    if (row.advice) notes.emplace_back(row.advice);
    raise_with_notes(PyExc_TypeError, fill("cannot create '{}.{}' instances", row.module, row.name), notes);
}

// The interpreter keeps both.
Property absent(const char* name, const char* advice) {
    return {{name, &Boundary<refuse_absent>::call, nullptr, advice, new Absent{name, advice}},
            [] { return std::string("NoReturn"); }};
}

PyTypeObject* make_class(const ClassRow& row, std::size_t object_size, destructor dealloc, newfunc refuse) {
    std::vector<PyType_Slot> slots = row.slots;
    slots.push_back({Py_tp_dealloc, reinterpret_cast<void*>(dealloc)});
    slots.push_back({Py_tp_methods, kept(row.methods)});
    slots.push_back({Py_tp_getset, kept(row.properties)});
    unsigned flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_IMMUTABLETYPE;
    // A class that can be traversed must also carry the GC flag, so it follows from the row's
    // slots.
    if (std::ranges::count(row.slots, Py_tp_traverse, &PyType_Slot::slot)) flags |= Py_TPFLAGS_HAVE_GC;
    const char* doc = row.doc;
    if (row.constructor) doc = documented(row.name, row.constructor->parameters, row.doc);
    slots.push_back({Py_tp_new, reinterpret_cast<void*>(row.constructor ? row.constructor->call : refuse)});
    slots.push_back({Py_tp_doc, const_cast<char*>(doc)});
    // The zero slot ends the list and has to stay last.
    slots.push_back({0, nullptr});

    const std::string& name = *new std::string(fill("{}.{}", row.module, row.name));
    PyType_Spec spec{name.c_str(), static_cast<int>(object_size), 0, flags, slots.data()};
    return reinterpret_cast<PyTypeObject*>(Ref::owned(PyType_FromSpec(&spec)).release());
}

}  // namespace torvex::python
