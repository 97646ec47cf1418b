#include "python/src/handles/feed.h"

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

    static void write(std::span<const MaybeBool> outputs, std::uint8_t* elements) {
        std::ranges::transform(outputs, elements, in_list);
    }
    static bool in_list(MaybeBool output) { return output.value_or(false); }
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

// The lines of a multi-output indicator, one after the other: a single array is much quicker to get than
// several.
class LineColumns {
public:
    explicit LineColumns(std::size_t lines) : lines_(lines) {}

    void make(std::size_t rows) {
        rows_ = rows;
        if (numpy_) {
            array_.emplace(numpy_, tuple_of(lines_, rows), "float64");
            values_ = array_->data<double>(2, 'd');
        } else {
            listed_.resize(lines_ * rows);
            values_ = listed_.data();
        }
    }
    void write(std::size_t at, Slice<Lines> outputs) {
        if (lines_ == 2) return write<2>(outputs, values_ + at);
        if (lines_ == 3) return write<3>(outputs, values_ + at);
        write<4>(outputs, values_ + at);
    }
    Ref of(std::size_t line) const {
        if (numpy_) return Ref::owned(PySequence_GetItem(array_->array().get(), static_cast<Py_ssize_t>(line)));
        const double* first = values_ + line * rows_;
        return to_python(std::vector<double>(first, first + rows_));
    }

private:
    // All lines in one pass.
    template <std::size_t lines>
    void write(Slice<Lines> outputs, double* first) const {
        constexpr double none = std::numeric_limits<double>::quiet_NaN();
        static constexpr Lines nothing(none, none, none, none);
        const std::size_t rows = rows_;
        for (const Maybe<Lines>& output : outputs) {
            const Lines& given = output ? *output : nothing;
#pragma GCC unroll 4
            for (std::size_t line = 0; line < lines; ++line) first[line * rows] = given[line];
            ++first;
        }
    }

    Ref numpy_ = import_if_there("numpy");
    std::size_t lines_, rows_ = 0;
    std::optional<NumpyArray> array_;
    std::vector<double> listed_;  // in place of the array where numpy is not installed
    double* values_ = nullptr;
};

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

Ref feed(AnyMulti& handle, PyObject* data) {
    const OutputKind kind(data);
    LineColumns columns(handle.names.size());
    feed_rows(
        handle.chain, data, [&](std::size_t rows) { columns.make(rows); },
        [&](std::size_t at, std::span<const Maybe<Lines>> outputs) { columns.write(at, outputs); });

    const Ref by_name = Ref::owned(PyDict_New());
    for (std::size_t line = 0; line < handle.names.size(); ++line) {
        checked(PyDict_SetItemString(by_name.get(), handle.names[line], columns.of(line).get()));
    }
    return kind.frame(by_name);
}

}  // namespace torvex::python
