#include "python/src/feed/column.h"

#include <optional>

#include "base/text.h"
#include "python/src/feed/output.h"
#include "python/src/feed/tables.h"
#include "python/src/toolkit/convert.h"

namespace torvex::python {
namespace {

// Whether its library says that its elements are numbers. Asked to convert texts, numpy would read them.
bool is_numeric(PyObject* array) {
    const Ref kind = attribute(attribute(array, "dtype").get(), "kind");
    return std::string_view("biuf").contains(text_of(kind.get()));
}

// The buffer of an object, if it holds a plain run of float64. An empty run is as good read number by number.
std::optional<Buffer> plain_buffer(PyObject* object) {
    Buffer buffer(object, PyBUF_FULL_RO);
    return buffer.elements<const double>(1, 'd').empty() ? std::nullopt : std::optional(std::move(buffer));
}

// The same for any array of numbers: numpy converts at once what is of another type, or lies apart.
std::optional<Buffer> float_buffer(PyObject* array) {
    if (!PyObject_CheckBuffer(array)) return std::nullopt;
    return tried([&]() -> std::optional<Buffer> {
        if (auto buffer = plain_buffer(array)) return buffer;
        if (!is_numeric(array)) return std::nullopt;
        const Ref convert = attribute(array, "astype");
        return plain_buffer(call(convert.get(), to_python("float64"), to_python("C")).get());
    });
}

// The same for what a method without arguments returns, such as to_numpy. Polars panics in it where numpy isn't installed.
std::optional<Buffer> float_buffer_of(PyObject* object, const char* method) {
    if (!offers(object, method) || !import_if_there("numpy")) return std::nullopt;
    const Ref converted = probed(PyObject_CallMethod(object, method, nullptr));
    return converted ? float_buffer(converted.get()) : std::nullopt;
}

// A column in which what is missing is NaN. A masked array lends the numbers that its mask hides as well. A series of polars
// gives decimals and what is beside a null as Python objects, which are slow to read, and so does one of pandas in a type
// that knows missing numbers.
Ref without_missing(PyObject* column) {
    const auto as_reals = [&](const char* method) {
        return call(attribute(column, method).get(), Ref::to(reinterpret_cast<PyObject*>(&PyFloat_Type)));
    };
    const auto filled = [&](const Ref& reals, const char* method) {
        return call(attribute(reals.get(), method).get(), to_python(std::numeric_limits<double>::quiet_NaN()));
    };
    if (PyObject_CheckBuffer(column)) {
        const bool is_masked = offers(column, "filled") && is_numeric(column);
        return is_masked ? filled(as_reals("astype"), "filled") : Ref::to(column);
    }
    const Ref type = probed(PyObject_GetAttrString(column, "dtype"));
    if (!type) return Ref::to(column);
    if (offers(column, "fill_null")) {
        const bool is_number = call(attribute(type.get(), "is_numeric").get()).get() == Py_True;
        if (!is_number) return Ref::to(column);
        return has_nulls(column) ? filled(as_reals("cast"), "fill_null") : as_reals("cast");
    }
    const bool knows_missing = offers(type.get(), "na_value") && is_numeric(column);
    return knows_missing ? as_reals("astype") : Ref::to(column);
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
    const Ref filled = tried([&] { return without_missing(column); });
    PyObject* const values = filled ? filled.get() : column;
    std::optional<Buffer> buffer = float_buffer(values);
    if (!buffer) buffer = float_buffer_of(values, "to_numpy");
    if (!buffer) buffer = float_buffer_of(values, "__array__");
    if (!buffer) return Column(read_numbers(values, name));
    const auto elements = buffer->elements<const double>(1, 'd');
    return Column(std::move(*buffer), elements);
}

}  // namespace torvex::python
