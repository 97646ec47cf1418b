#include "feed/feed.h"

namespace torvex::python {
namespace {

// How outputs stand in an array, and in a list where numpy is not installed.
struct Reals {
    using Element = double;
    static constexpr const char* dtype = "float64";
    static constexpr char format = 'd';

    static void write(std::span<const MaybeReal> outputs, double* elements) {
#pragma GCC unroll 8
        for (const MaybeReal output : outputs) {
            *elements++ = output ? *output : std::numeric_limits<double>::quiet_NaN();
        }
    }
    static MaybeReal in_list(MaybeReal output) { return output; }
    static Ref finished(const Ref&, const Ref& array) { return array; }
};

// A signal without a value reads false.
struct Booleans {
    using Element = std::uint8_t;
    static constexpr const char* dtype = "uint8";
    static constexpr char format = 'B';

    static void write(std::span<const std::optional<bool>> outputs, std::uint8_t* elements) {
        std::ranges::transform(outputs, elements, in_list);
    }
    static bool in_list(std::optional<bool> output) { return output.value_or(false); }
    static Ref finished(const Ref& numpy, const Ref& array) {
        return call(attribute(array.get(), "view").get(), attribute(numpy.get(), "bool_"));
    }
};

template <class Column>
Ref feed_array(auto& handle, PyObject* data, const Ref& numpy) {
    std::optional<NumpyArray> array;
    typename Column::Element* elements = nullptr;
    feed_rows(
        handle, data,
        [&](std::size_t rows) {
            array.emplace(numpy, to_python(rows), Column::dtype);
            elements = array->data<typename Column::Element>(1, Column::format);
        },
        [&](std::size_t at, auto outputs) { Column::write(outputs, elements + at); });
    return Column::finished(numpy, array->array());
}

template <class Column>
Ref feed_list(auto& handle, PyObject* data) {
    const Ref list = Ref::owned(PyList_New(0));
    feed_rows(
        handle, data, [](std::size_t) {},
        [&](std::size_t, auto outputs) {
            for (const auto& output : outputs)
                checked(PyList_Append(list.get(), to_python(Column::in_list(output)).get()));
        });
    return list;
}

}  // namespace

Ref feed(AnySource& handle, PyObject* data) {
    const OutputKind kind(data);
    const Ref numpy = kind.is_plain() ? import_if_there("numpy") : import("numpy");
    return numpy ? kind.series(feed_array<Reals>(handle, data, numpy)) : feed_list<Reals>(handle, data);
}

Ref feed(AnySignal& handle, PyObject* data) {
    const OutputKind kind(data);
    const Ref numpy = import_if_there("numpy");
    return numpy ? kind.series(feed_array<Booleans>(handle, data, numpy)) : feed_list<Booleans>(handle, data);
}

// One array holds all lines, one after the other: a single allocation is much quicker to get than several.
Ref feed(AnyMulti& handle, PyObject* data) {
    const OutputKind kind(data);
    const Ref numpy = import_if_there("numpy");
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
        [&](std::size_t at, std::span<const Maybe<Lines>> outputs) {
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
