#include "python/src/feed/column.h"

#include <optional>

#include "base/text.h"
#include "python/src/feed/output.h"
#include "python/src/feed/tables.h"
#include "python/src/toolkit/convert.h"

namespace torvex::python {
namespace {

// The buffer of an object, if it holds a plain run of float64. An empty run is as good read number by number.
std::optional<Buffer> plain_buffer(PyObject* object) {
    Buffer buffer(object, PyBUF_FULL_RO);
    return buffer.elements<const double>(1, 'd').empty() ? std::nullopt : std::optional(std::move(buffer));
}

// Whether numpy says that its elements are numbers. Asked to convert texts, it would read them.
bool is_numeric(PyObject* array) {
    const Ref kind = attribute(attribute(array, "dtype").get(), "kind");
    return std::string_view("biuf").contains(text_of(kind.get()));
}

// The same for any array of numbers: numpy converts at once what is of another type, or lies apart.
std::optional<Buffer> float_buffer(PyObject* object) {
    return tried([&]() -> std::optional<Buffer> {
        if (auto buffer = plain_buffer(object)) return buffer;
        if (!is_numeric(object)) return std::nullopt;
        const Ref convert = attribute(object, "astype");
        return plain_buffer(call(convert.get(), to_python("float64"), to_python("C")).get());
    });
}

// The same for what a method without arguments returns, such as to_numpy. Polars panics in it where numpy isn't installed.
std::optional<Buffer> float_buffer_of(PyObject* object, const char* method) {
    if (!import_if_there("numpy")) return std::nullopt;
    const Ref converted = tried([&] { return call(attribute(object, method).get()); });
    return converted ? float_buffer(converted.get()) : std::nullopt;
}

// The same for a series of pandas in a type that knows missing numbers. Its to_numpy gives Python objects, but
// it can turn itself into float64, where they are NaN.
std::optional<Buffer> float_buffer_of_nullable(PyObject* series) {
    return tried([&]() -> std::optional<Buffer> {
        attribute(attribute(series, "dtype").get(), "na_value");  // numpy's types have none
        if (!is_numeric(series)) return std::nullopt;
        const Ref plain = call(attribute(series, "astype").get(), to_python("float64"));
        return float_buffer_of(plain.get(), "to_numpy");
    });
}

// A column in which what is missing is NaN. A masked array lends the numbers that its mask hides as well, and a series of
// polars gives decimals and what is beside a null as Python objects, which are slow to read.
Ref without_missing(PyObject* column) {
    const Ref real = Ref::to(reinterpret_cast<PyObject*>(&PyFloat_Type));
    const Ref nan = to_python(std::numeric_limits<double>::quiet_NaN());
    try {
        if (PyObject_HasAttrString(column, "filled") && is_numeric(column)) {
            const Ref reals = call(attribute(column, "astype").get(), real);
            return call(attribute(reals.get(), "filled").get(), nan);
        }
        if (PyObject_HasAttrString(column, "fill_null")) {
            const Ref is_number = call(attribute(attribute(column, "dtype").get(), "is_numeric").get());
            if (is_number.get() != Py_True) return Ref::to(column);
            const Ref reals = call(attribute(column, "cast").get(), real);
            return call(attribute(reals.get(), "fill_null").get(), nan);
        }
    } catch (const PythonError&) {
        discard_exception();
    }
    return Ref::to(column);
}

[[noreturn]] void raise_not_numbers(std::string_view name) {
    raise(PyExc_TypeError,
          fill("'{}' must be a 1-D sequence of numbers (list, NumPy array, or pandas Series)", name));
}

std::vector<double> read_numbers(PyObject* values, std::string_view name) {
    const Ref iterator = iterator_over(values);
    if (!iterator) raise_not_numbers(name);
    std::vector<double> numbers;
    while (const Ref item = next_item(iterator)) {
        const auto number = converted<double>(item.get());
        if (!number) raise_not_numbers(name);
        numbers.push_back(*number);
    }
    return numbers;
}

}  // namespace

Column Column::of(PyObject* column, std::string_view name) {
    const Ref whole = without_missing(column);
    PyObject* const values = whole.get();
    std::optional<Buffer> buffer = float_buffer(values);
    if (!buffer) buffer = float_buffer_of_nullable(values);
    if (!buffer) buffer = float_buffer_of(values, "to_numpy");
    if (!buffer) buffer = float_buffer_of(values, "__array__");
    if (!buffer) return Column(read_numbers(values, name));
    const auto elements = buffer->elements<const double>(1, 'd');
    return Column(std::move(*buffer), elements);
}

}  // namespace torvex::python
