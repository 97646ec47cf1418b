/*
 * Turns a fetched series into what Python gets back: named lists in a dict, handed to the
 * DataFrame constructor of polars or pandas where one was asked for. The constructor checks the
 * name, import_library loads the module, and frame_of builds the columns. The calls have to go in
 * that order, because frame_of takes an empty module_ as the wish for a plain dict.
 */
#include "python/src/sources/frame.h"

#include "market/time.h"

namespace torvex::python {
namespace {

// Adds a column of what `make` makes for each row. Long series take their time, so Ctrl-C is looked for between
// two.
template <class Make>
void add_column(const Ref& columns, std::string_view name, const Series& series, Make make) {
    checked(PyErr_CheckSignals());
    const Ref values = list_of(series.times.size(), [&](std::size_t row) { return to_python(make(row)); });
    // PyDict_SetItem takes references of its own, so the key and the list may go when this call
    // ends. A name that the dict already has gets its values replaced.
    checked(PyDict_SetItem(columns.get(), to_python(name).get(), values.get()));
}

// The order of the rows is the order of the price columns.
constexpr std::pair<const char*, double Candle::*> kPrices[] = {{"open", &Candle::open},
                                                                {"high", &Candle::high},
                                                                {"low", &Candle::low},
                                                                {"close", &Candle::close},
                                                                {"volume", &Candle::volume}};

}  // namespace

FrameKind::FrameKind(std::string_view name) : library_(lower_case(name)) {
    if (library_ == "polars" || library_ == "pandas") return;
    if (library_ != "numpy" && library_ != "dict") {
        raise(PyExc_ValueError,
              fill("output must be 'polars', 'pandas', or 'numpy' (got {})", in_quotes(library_)));
    }
    // The name is numpy or dict here, and both mean the dict of lists.
    library_.clear();
}

void FrameKind::import_library() {
    if (library_.empty()) return;
    PyObject* module = PyImport_ImportModule(library_.c_str());
    // ModuleNotFoundError is a subclass of ImportError, so a package that is not installed matches
    // as well.
    if (!module && PyErr_ExceptionMatches(PyExc_ImportError)) {
        raise_with_notes(PyExc_ValueError,
                         fill("output='{}' requested but the {} package is not installed", library_, library_),
                         {"output='pandas' gives a pandas frame, and output='dict' a dict of lists"});
    }
    module_ = Ref::owned(module);
}

Ref FrameKind::frame_of(const Series& series) const {
    const Ref columns = Ref::owned(PyDict_New());
    add_column(columns, "time", series,
               [&](std::size_t row) { return Timestamp{series.times[row]}.as_text(); });
    // Without candles the price columns are left out instead of being filled with blanks.
    if (!series.candles.empty()) {
        for (const auto& [name, price] : kPrices) {
            add_column(columns, name, series, [&](std::size_t row) { return series.candles[row].*price; });
        }
    }
    for (const auto& [name, values] : series.columns) {
        add_column(columns, name, series, [&](std::size_t row) { return values[row]; });
    }
    return module_ ? call(attribute(module_.get(), "DataFrame").get(), columns) : columns;
}

}  // namespace torvex::python
