// The Python classes of the market data, and the ways in which callers may write a key, a stream or a cadence.
#pragma once

#include "market/atom.h"
#include "python/src/toolkit/classes.h"
#include "snapshot/snapshot.h"

namespace torvex::python {

// A SchemaBuilder that has handed out its schema is empty.
using OpenSchema = std::optional<SchemaBuilder>;

template <>
const ClassRow& class_row<Candle>();
template <>
const ClassRow& class_row<SchemaPtr>();
template <>
const ClassRow& class_row<OpenSchema>();
template <>
const ClassRow& class_row<OverlayInfo>();
template <>
const ClassRow& class_row<Atom>();
template <>
const ClassRow& class_row<Frequency>();
template <>
const ClassRow& class_row<Selector>();
template <>
const ClassRow& class_row<Snapshot>();

// A str taken as it is, or the token of a Frequency.
StreamId coerce_stream(PyObject* value);
// A Frequency, or a str token.
Frequency coerce_frequency(PyObject* value);
// A Selector, a Frequency (the stream), a str (the symbol) or a (symbol, stream) tuple.
Selector coerce_selector(PyObject* value);

// One bar: an Atom, or a Candle that becomes an atom of its own.
Atom extract_atom(PyObject* sample);
// One bar of several assets: a Snapshot, or a dict of atoms or candles.
Snapshot extract_snapshot(PyObject* sample);

// Values nested in the reprs of others.
std::string debug(const Candle& candle);
std::string debug(const OverlayInfo& row);

Ref rebuild_schema(Arguments& arguments);
Ref rebuild_snapshot(Arguments& arguments);

}  // namespace torvex::python
