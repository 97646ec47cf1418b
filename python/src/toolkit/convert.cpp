#include "python/src/toolkit/convert.h"

#include "base/text.h"

namespace torvex::python {
namespace {

// For who passes a strategy that was built in Python where a document is wanted.
constexpr const char* kAsDocument =
    "this wants a strategy as a document, which can leave open what a search tries:\n"
    "    root: BTC\n"
    "    long:\n"
    "      enter: !gt {lhs: close, rhs: !sma {period: !param DAYS}}\n"
    "      exit: !lt {lhs: close, rhs: !sma {period: !param DAYS}}";

bool is_numpy_bool(PyObject* value) {
    const std::string name = type_name_of(value);
    return (name == "bool_" || name == "bool") &&
           text_of(attribute(reinterpret_cast<PyObject*>(Py_TYPE(value)), "__module__").get()) == "numpy";
}

}  // namespace

std::string or_none(std::string type) {
    return type.empty() || type.ends_with("None") ? type : type + " | None";
}

bool is_text(PyObject* object) { return PyUnicode_Check(object); }

std::string_view text_of(PyObject* object) {
    if (!is_text(object)) {
        const bool is_strategy = offers(object, "run_resumable");
        raise_not_instance(object, "str", is_strategy ? kAsDocument : nullptr);
    }
    Py_ssize_t size = 0;
    const char* text = PyUnicode_AsUTF8AndSize(object, &size);
    if (!text) throw PythonError();
    return {text, static_cast<std::size_t>(size)};
}

std::string type_name_of(PyObject* object) {
    return std::string(text_of(Ref::owned(PyType_GetQualName(Py_TYPE(object))).get()));
}

void raise_not_instance(PyObject* object, std::string_view class_name, const char* advice) {
    const std::string message =
        object == Py_None ? fill("'None' is not an instance of '{}'", class_name)
                          : fill("'{}' object is not an instance of '{}'", type_name_of(object), class_name);
    std::vector<std::string> notes;
    if (advice) notes.emplace_back(advice);
    raise_with_notes(PyExc_TypeError, message, notes);
}

bool From<bool>::convert(PyObject* object) {
    if (!PyBool_Check(object) && !is_numpy_bool(object)) raise_not_instance(object, "bool");
    return checked(PyObject_IsTrue(object)) == 1;
}

double From<double>::convert(PyObject* object) {
    const double value = PyFloat_AsDouble(object);
    if (value == -1.0 && PyErr_Occurred()) throw PythonError();
    return value;
}

std::uint64_t From<std::uint64_t>::convert(PyObject* object) {
    const Ref integer = Ref::owned(PyNumber_Index(object));
    const auto value = PyLong_AsUnsignedLongLong(integer.get());
    if (value == static_cast<unsigned long long>(-1) && PyErr_Occurred()) throw PythonError();
    return value;
}

std::int64_t From<std::int64_t>::convert(PyObject* object) {
    const Ref integer = Ref::owned(PyNumber_Index(object));
    const auto value = PyLong_AsLongLong(integer.get());
    if (value == -1 && PyErr_Occurred()) throw PythonError();
    return value;
}

Ref iterator_over(PyObject* object) { return probed(PyObject_GetIter(object)); }

Ref next_item(const Ref& iterator) {
    PyObject* item = PyIter_Next(iterator.get());
    if (!item) return PyErr_Occurred() ? throw PythonError() : Ref();
    return Ref::owned(item);
}

Entries From<Entries>::convert(PyObject* object) {
    if (!PyDict_Check(object)) raise_not_instance(object, "dict");
    // Asked of dict itself: a subclass may answer otherwise.
    static PyObject* const items = attribute(reinterpret_cast<PyObject*>(&PyDict_Type), "items").release();
    return {Ref::owned(PyObject_GetIter(call(items, Ref::to(object)).get()))};
}

std::vector<Ref> items_of(PyObject* sequence) {
    if (is_text(sequence)) raise(PyExc_TypeError, "Can't extract `str` to `Vec`");
    if (!PySequence_Check(sequence)) raise_not_instance(sequence, "Sequence");
    const Ref iterator = Ref::owned(PyObject_GetIter(sequence));
    std::vector<Ref> items;
    while (Ref item = next_item(iterator)) items.push_back(std::move(item));
    return items;
}

}  // namespace torvex::python
