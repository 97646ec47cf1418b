#include "python/src/toolkit/json.h"

#include "base/text.h"
#include "spec/document/placeholders.h"

namespace torvex::python {
namespace {

// No document nests as deeply, and every walk over the value can bear it.
constexpr int kDeepest = 256;

Json json_of(PyObject* object, int levels, OfReal of_real);

Json::Object object_of_dict(PyObject* dict, int levels, OfReal of_real, const char* wrong_key) {
    Json::Object members;
    const auto entries = From<Entries>::convert(dict);
    while (const Ref entry = next_item(entries.iterator)) {
        PyObject* key = PyTuple_GetItem(entry.get(), 0);
        if (!is_text(key)) raise(PyExc_TypeError, wrong_key);
        members.insert_or_assign(std::string(text_of(key)),
                                 json_of(PyTuple_GetItem(entry.get(), 1), levels, of_real));
    }
    return members;
}

Json list_of(const Ref& iterator, int levels, OfReal of_real) {
    Json::List items;
    while (const Ref item = next_item(iterator)) items.push_back(json_of(item.get(), levels, of_real));
    return items;
}

// `levels` is how many more lists and objects may hold each other.
Json json_of(PyObject* object, int levels, OfReal of_real) {
    if (object == Py_None) return {};
    const Ref type = Ref::owned(PyType_GetName(Py_TYPE(object)));
    const std::string_view name = text_of(type.get());
    // Before the integers: True is no 1. The booleans of numpy are named either way, by its version.
    if (name == "bool" || name == "bool_") return checked(PyObject_IsTrue(object)) == 1;
    if (is_text(object)) return text_of(object);
    // An array of a single number would pass for the number.
    const bool is_plain = PyDict_Check(object) || PyLong_Check(object) || PyFloat_Check(object);
    const Ref iterator = is_plain ? Ref() : iterator_over(object);
    if (!iterator && !PyDict_Check(object)) {
        if (const auto integer = converted<std::int64_t>(object)) return *integer;
        if (const auto real = converted<double>(object)) return of_real(*real);
        raise(PyExc_TypeError, fill("cannot convert Python value to JSON: {}", name));
    }
    if (levels == 0) {
        raise(PyExc_ValueError,
              "cannot convert Python value to JSON: it is nested too deeply or contains itself");
    }
    if (iterator) return list_of(iterator, levels - 1, of_real);
    return object_of_dict(object, levels - 1, of_real, "dict keys must be strings when converting to JSON");
}

// Documents come in thousands, such as one for each window of a run: the texts of their keys are there once.
Ref key_text(const std::string& key) {
    PyObject* text = to_python(key).release();
    PyUnicode_InternInPlace(&text);
    return Ref::owned(text);
}

}  // namespace

Json py_to_json(PyObject* object, OfReal of_real) { return json_of(object, kDeepest, of_real); }

Json::Object members_of(PyObject* dict, const char* wrong_key) {
    return object_of_dict(dict, kDeepest, number_param, wrong_key);
}

Json::Object params_of(PyObject* object) {
    if (object == Py_None) return {};
    if (!PyDict_Check(object)) raise(PyExc_TypeError, "`params` must be a dict[str, Any] (or None)");
    return members_of(object, "`params` keys must be strings");
}

Ref To<Json>::convert(const Json& value) {
    if (const auto* boolean = value.boolean()) return to_python(*boolean);
    if (const auto* integer = value.unsigned_integer()) return to_python(*integer);
    if (const auto* negative = value.negative_integer()) return to_python(*negative);
    if (const auto* real = value.real()) return to_python(*real);
    if (const auto* text = value.text()) return to_python(*text);
    if (const auto* list = value.list()) return to_python(*list);
    if (!value.object()) return none();
    Ref dict = Ref::owned(PyDict_New());
    for (const auto& [key, member] : *value.object()) {
        checked(PyDict_SetItem(dict.get(), key_text(key).get(), to_python(member).get()));
    }
    return dict;
}

}  // namespace torvex::python
