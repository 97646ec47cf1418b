#include "python/src/handles/feed.h"

namespace torvex::python {
namespace {

// How outputs stand in an array, and what reads there where there is none.
template <class Out>
struct Element;
template <>
struct Element<double> {
    static constexpr const char* dtype = "float64";
    static constexpr char format = 'd';
    static constexpr double nothing = std::numeric_limits<double>::quiet_NaN();
};
template <>
struct Element<bool> {
    static constexpr const char* dtype = "uint8";
    static constexpr char format = 'B';
    static constexpr bool nothing = false;
};

// Lines of outputs in one array, which is much quicker to get than several. Chains write right into it.
template <class Out>
class Columns {
public:
    Columns(Ref numpy, std::size_t lines = 1) : numpy_(std::move(numpy)), lines_(lines) {}

    void begin(std::size_t rows) {
        static_assert(sizeof(Maybe<Out>) == sizeof(Out));
        rows_ = rows;
        if (numpy_) {
            array_.emplace(numpy_, lines_ == 1 ? to_python(rows) : tuple_of(lines_, rows), Element<Out>::dtype);
            outputs_ = array_->data<Maybe<Out>>(lines_ == 1 ? 1 : 2, Element<Out>::format);
        } else {
            listed_.resize(lines_ * rows);
            outputs_ = listed_.data();
        }
    }
    Maybe<Out>* room(std::size_t at, std::size_t line = 0) { return outputs_ + line * rows_ + at; }
    void write(std::size_t at, Slice<Out> outputs, std::size_t line = 0) {
        if constexpr (std::is_same_v<Out, double>) {
            if (outputs.data() == room(at, line) && are_there(outputs)) return;
        }
        std::ranges::transform(outputs, room(at, line),
                               [](Maybe<Out> output) { return output.value_or(Element<Out>::nothing); });
    }
    Ref of(std::size_t line) const {
        if (!numpy_) return to_python(std::vector(outputs_ + line * rows_, outputs_ + (line + 1) * rows_));
        const Ref& array = array_->array();
        return lines_ == 1 ? array : Ref::owned(PySequence_GetItem(array.get(), static_cast<Py_ssize_t>(line)));
    }

private:
    Ref numpy_;
    std::size_t lines_, rows_ = 0;
    std::optional<NumpyArray> array_;
    std::vector<Maybe<Out>> listed_;  // in place of the array where numpy is not installed
    Maybe<Out>* outputs_ = nullptr;
};

template <class Out>
Ref feed_series(auto& handle, PyObject* data, const Ref& numpy) {
    Columns<Out> column(numpy);
    feed_rows(
        handle, data, [&](std::size_t rows) { column.begin(rows); },
        [&](std::size_t at) { return column.room(at); },
        [&](std::size_t at, Slice<Out> outputs) { column.write(at, outputs); });
    return column.of(0);
}

// A list has None where there is no value.
Ref feed_list(AnySource& handle, PyObject* data) {
    std::vector<MaybeReal> list;
    feed_rows(
        handle, data, [&](std::size_t rows) { list.resize(rows); }, [&](std::size_t at) { return &list[at]; },
        [&](std::size_t at, Slice<double> outputs) { std::ranges::copy(outputs, &list[at]); });
    return to_python(list);
}

}  // namespace

Ref feed(AnySource& handle, PyObject* data) {
    const OutputKind kind(data);
    const Ref numpy = kind.is_plain() ? import_if_there("numpy") : import("numpy");
    return numpy ? kind.series(feed_series<double>(handle, data, numpy)) : feed_list(handle, data);
}

Ref feed(AnySignal& handle, PyObject* data) {
    const OutputKind kind(data);
    const Ref numpy = import_if_there("numpy");
    const Ref signals = feed_series<bool>(handle, data, numpy);
    if (!numpy) return signals;
    return kind.series(call(attribute(signals.get(), "view").get(), attribute(numpy.get(), "bool_")));
}

Ref feed(AnyMulti& handle, PyObject* data) {
    const OutputKind kind(data);
    const std::size_t lines = handle.names.size();
    Columns<double> columns(import_if_there("numpy"), lines);
    MaybeReal spare[kSlice];  // for the lines that it hasn't
    feed_rows(
        handle.chain, data, [&](std::size_t rows) { columns.begin(rows); },
        [&](std::size_t at) {
            LineColumns room{spare, spare, spare, spare};
            for (std::size_t line = 0; line < lines; ++line) room.line[line] = columns.room(at, line);
            return room;
        },
        [&](std::size_t at, Slice<Lines> outputs) {
            if (are_there(outputs)) return;  // and lie in their room
            for (std::size_t line = 0; line < lines; ++line) columns.write(at, outputs.line(line), line);
        });

    const Ref by_name = Ref::owned(PyDict_New());
    for (std::size_t line = 0; line < lines; ++line) {
        checked(PyDict_SetItemString(by_name.get(), handle.names[line], columns.of(line).get()));
    }
    return kind.frame(by_name);
}

}  // namespace torvex::python
