#include "feed/column.h"

#include <optional>

#include "base/text.h"

namespace torvex::python {
namespace {

// The buffer of an object, if it holds a plain run of float64. An empty run is as good read number by number.
std::optional<Buffer> float_buffer(PyObject* object) {
    try {
        Buffer buffer(object, PyBUF_FULL_RO);
        if (!buffer.elements<const double>(1, 'd').empty()) return buffer;
    } catch (const PythonError&) {
        discard_exception();
    }
    return std::nullopt;
}

// The same for what a method without arguments returns, such as to_numpy.
std::optional<Buffer> float_buffer_of(PyObject* object, const char* method) {
    Ref converted;
    try {
        converted = call(attribute(object, method).get());
    } catch (const PythonError&) {
        discard_exception();
        return std::nullopt;
    }
    return float_buffer(converted.get());
}

[[noreturn]] void raise_not_numbers(std::string_view name) {
    raise(PyExc_TypeError,
          fill("'{}' must be a 1-D sequence of numbers (list, NumPy array, or pandas Series)", name));
}

std::vector<double> read_numbers(PyObject* values, std::string_view name) {
    Ref iterator;
    try {
        iterator = Ref::owned(PyObject_GetIter(values));
    } catch (const PythonError&) {
        discard_exception();
        raise_not_numbers(name);
    }
    std::vector<double> numbers;
    while (PyObject* next = PyIter_Next(iterator.get())) {
        const Ref item = Ref::owned(next);
        const double number = PyFloat_AsDouble(item.get());
        if (number == -1.0 && PyErr_Occurred()) {
            discard_exception();
            raise_not_numbers(name);
        }
        numbers.push_back(number);
    }
    if (PyErr_Occurred()) throw PythonError();
    return numbers;
}

}  // namespace

Column Column::of(PyObject* values, std::string_view name) {
    std::optional<Buffer> buffer = float_buffer(values);
    if (!buffer) buffer = float_buffer_of(values, "to_numpy");
    if (!buffer) buffer = float_buffer_of(values, "__array__");
    if (!buffer) return Column(read_numbers(values, name));
    const auto elements = buffer->elements<const double>(1, 'd');
    return Column(std::move(*buffer), elements);
}

}  // namespace torvex::python
