#include "python/src/toolkit/classes.h"

namespace torvex::python {

const char* documented(std::string_view name, std::string_view parameters, std::string_view prose) {
    return (new std::string(fill("{}({})\n--\n\n{}", name, parameters, prose)))->c_str();
}

void raise_not_constructible(const ClassRow& row) {
    std::vector<std::string> notes;
    if (row.advice) notes.emplace_back(row.advice);
    raise_with_notes(PyExc_TypeError, fill("cannot create '{}.{}' instances", row.module, row.name), notes);
}

PyTypeObject* make_class(const ClassRow& row, std::size_t object_size, destructor dealloc, newfunc refuse) {
    // The interpreter keeps pointers into the tables and the name for the life of the class.
    static const auto kept = []<class T>(std::vector<T> items) {
        items.push_back({});
        return (new std::vector<T>(std::move(items)))->data();
    };
    std::vector<PyType_Slot> slots = row.slots;
    slots.push_back({Py_tp_dealloc, reinterpret_cast<void*>(dealloc)});
    slots.push_back({Py_tp_methods, kept(row.methods)});
    slots.push_back({Py_tp_getset, kept(row.properties)});
    unsigned flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_IMMUTABLETYPE;
    if (std::ranges::count(row.slots, Py_tp_traverse, &PyType_Slot::slot)) flags |= Py_TPFLAGS_HAVE_GC;
    const char* doc = row.doc;
    if (row.constructor) doc = documented(row.name, row.constructor->parameters, row.doc);
    slots.push_back({Py_tp_new, reinterpret_cast<void*>(row.constructor ? row.constructor->call : refuse)});
    slots.push_back({Py_tp_doc, const_cast<char*>(doc)});
    slots.push_back({0, nullptr});

    const std::string& name = *new std::string(fill("{}.{}", row.module, row.name));
    PyType_Spec spec{name.c_str(), static_cast<int>(object_size), 0, flags, slots.data()};
    return reinterpret_cast<PyTypeObject*>(Ref::owned(PyType_FromSpec(&spec)).release());
}

}  // namespace torvex::python
