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

}  // namespace torvex::python
