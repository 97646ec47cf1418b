// What the Python classes of searches have in common. Their results stay where the engine left them, and an object
// is a place in one: reading an attribute makes plain Python data of what it asks for.
#pragma once

#include "metrics/metrics.h"
#include "python/src/toolkit/classes.h"
#include "python/src/toolkit/json.h"
#include "spec/document/placeholders.h"

namespace torvex::python {

// A dict of names and of what `make` makes for the position of each.
template <class Names, class Make>
Ref dict_of(const Names& names, Make make) {
    Ref dict = Ref::owned(PyDict_New());
    std::size_t i = 0;
    for (const auto& name : names) {
        checked(PyDict_SetItem(dict.get(), to_python(name).get(), to_python(make(i++)).get()));
    }
    return dict;
}

// What a point sets of the columns, with None for what it leaves open.
inline Ref values_in(const std::vector<std::string>& columns, const Params& params) {
    return dict_of(columns, [&](std::size_t i) {
        const auto set = params.find(columns[i]);
        return set == params.end() ? Json() : set->second;
    });
}

// What `load_spec` takes for each of the members that trade any point: its own key, and the values of the point.
template <class Found, class Traded>
Ref member_params_of(const Found& found, Traded point_of) {
    Ref dict = Ref::owned(PyDict_New());
    for (std::size_t member = 0; member < found.members.size(); ++member) {
        Params params = found.keys[member];
        params.merge(found.grid.params(point_of(member)));
        checked(
            PyDict_SetItem(dict.get(), to_python(found.members[member]).get(), to_python(Json(params)).get()));
    }
    return dict;
}

// The document of a run: a dict for each section.
template <>
struct To<Metrics> {
    static std::string type() { return "dict"; }
    static Ref convert(const Metrics& metrics) { return to_python(save(metrics)); }
};

// Each metric column is told by its key, twice: as its name, and as what it is found by.
inline Ref pairs_of(const std::vector<Metric>& columns) {
    return list_of(columns.size(),
                   [&](std::size_t i) { return tuple_of(columns[i].row().key, columns[i].row().key); });
}

// For a result that is a list of objects, too: these are made once, and every list has them again.
template <auto objects>
PyObject* call_item(PyObject* self, PyObject* key) {
    const Shared<typename MethodOf<decltype(objects)>::Value> use(self);
    return Ref::owned(PyObject_GetItem(to_python(std::invoke(objects, *use)).get(), key)).release();
}
template <auto objects>
std::size_t size_of(const typename MethodOf<decltype(objects)>::Value& result) {
    return std::invoke(objects, result).size();
}
template <auto objects>
Ref listed(const typename MethodOf<decltype(objects)>::Value& result) {
    return to_python(std::invoke(objects, result));
}
template <auto objects, auto write>
std::vector<PyType_Slot> list_slots() {
    return {repr<write>(), length<size_of<objects>>(), iterator<listed<objects>>(),
            slot<call_item<objects>>(Py_mp_subscript)};
}

}  // namespace torvex::python
