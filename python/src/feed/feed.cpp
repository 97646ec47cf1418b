#include "feed/feed.h"

namespace torvex::python {
namespace {

// A missing real is None in a list, and a missing signal false.
MaybeReal in_list(MaybeReal value) { return value; }
bool in_list(std::optional<bool> value) { return value.value_or(false); }

// The outputs as a column of numpy, or as a list where numpy is not installed. `element` makes an array's element of
// an output, and `finish` the final array.
template <class Element, class Out, class... Constant>
Ref feed_column(Carrier<Out, Constant...>& handle, PyObject* data, const char* dtype, char format, auto element,
                auto finish) {
    const OutputKind kind(data);
    const Ref numpy = kind.is_plain() ? import_if_there("numpy") : import("numpy");
    if (!numpy) {
        const Ref list = Ref::owned(PyList_New(0));
        feed_rows(
            handle, data, [](std::size_t) {},
            [&](std::size_t, auto outputs) {
                for (const auto& output : outputs)
                    checked(PyList_Append(list.get(), to_python(in_list(output)).get()));
            });
        return list;
    }
    std::optional<NumpyArray> array;
    Element* elements = nullptr;
    feed_rows(
        handle, data,
        [&](std::size_t rows) {
            array.emplace(numpy, to_python(rows), dtype);
            elements = array->data<Element>(1, format);
        },
        [&](std::size_t at, auto outputs) { std::ranges::transform(outputs, elements + at, element); });
    const Ref column = finish(numpy, array->array());
    array.reset();
    return kind.series(column);
}

}  // namespace

Ref feed(AnySource& handle, PyObject* data) {
    return feed_column<double>(
        handle, data, "float64", 'd',
        [](MaybeReal value) { return value.value_or(std::numeric_limits<double>::quiet_NaN()); },
        [](const Ref&, const Ref& array) { return array; });
}

// A signal without a value reads false.
Ref feed(AnySignal& handle, PyObject* data) {
    return feed_column<std::uint8_t>(
        handle, data, "uint8", 'B',
        [](std::optional<bool> value) { return std::uint8_t{value.value_or(false)}; },
        [](const Ref& numpy, const Ref& array) {
            return call(attribute(array.get(), "view").get(), attribute(numpy.get(), "bool_"));
        });
}

// One array holds all lines, one after the other: a single allocation is much quicker to get than several.
Ref feed(AnyMulti& handle, PyObject* data) {
    const OutputKind kind(data);
    const Ref numpy = kind.is_plain() ? import_if_there("numpy") : import("numpy");
    const std::size_t lines = handle.names.size();
    std::optional<NumpyArray> array;
    std::vector<double> listed;  // in place of the array where numpy is not installed
    double* values = nullptr;
    std::size_t rows = 0;
    feed_rows(
        handle.chain, data,
        [&](std::size_t count) {
            rows = count;
            if (numpy) {
                array.emplace(numpy, tuple_of(lines, rows), "float64");
                values = array->data<double>(2, 'd');
            } else {
                listed.resize(lines * rows);
                values = listed.data();
            }
        },
        [&](std::size_t at, std::span<const std::optional<Lines>> outputs) {
            for (std::size_t line = 0; line < lines; ++line) {
                std::ranges::transform(outputs, values + line * rows + at, [&](const auto& output) {
                    return output ? (*output)[line] : std::numeric_limits<double>::quiet_NaN();
                });
            }
        });

    const Ref columns = Ref::owned(PyDict_New());
    for (std::size_t line = 0; line < lines; ++line) {
        const auto first = listed.begin() + static_cast<std::ptrdiff_t>(line * rows);
        const Ref column =
            numpy ? Ref::owned(PySequence_GetItem(array->array().get(), static_cast<Py_ssize_t>(line)))
                  : to_python(std::vector<double>(first, first + static_cast<std::ptrdiff_t>(rows)));
        checked(PyDict_SetItemString(columns.get(), handle.names[line], column.get()));
    }
    return kind.frame(columns);
}

}  // namespace torvex::python
