#include "python/src/feed/input.h"

#include <algorithm>

#include "evaluation/price_doubts.h"
#include "python/src/classes/market.h"
#include "python/src/feed/one_series.h"
#include "wallet/opening.h"

namespace torvex::python {
namespace {

constexpr const char* kNoClose = "a DataFrame/dict passed to feed() must have a 'close' column";

// For who runs a strategy as `run(bars, wallet)`.
constexpr const char* kWalletFirst = "the wallet comes before the bars: `run(wallet, bars)`";
bool is_wallet(PyObject* data) { return type_name_of(data).ends_with("Wallet"); }

// For who passes the bars one by one where a frame is wanted.
std::string advice_on_rows(PyObject* data) {
    if (is_wallet(data)) return kWalletFirst;
    const auto names_symbols = [&] {
        const Ref rows = iterator_over(data), first = rows ? next_item(rows) : Ref();
        return first && extract_snapshot(first.get()).size() > 0;
    };
    return tried(names_symbols)
               ? "bars that name their symbols are for documents and portfolios: `Portfolio().add(\"trend\", trend)`"
               : "a frame has one row a bar, and a column `close` at least: `pandas.DataFrame(rows)` makes one of dicts, and "
                 "`{\"close\": prices}` will do";
}

Table checked_frame(PyObject* data) {
    if (offers(data, "collect")) {
        raise_with_notes(PyExc_ValueError, kNoClose,
                         {"a LazyFrame has no rows yet: `frame.collect()` computes them"});
    }
    if (const Table frame(data); frame) return expect_one_series(frame), frame;
    raise_with_notes(
        PyExc_TypeError,
        "this indicator consumes candles: pass a DataFrame or dict with OHLCV columns. To compute over a bare "
        "numeric series, root the indicator at identity().",
        {advice_on_rows(data)});
}

// Whether the names of columns have several levels in pandas, for symbols and prices.
bool have_levels(PyObject* frame) {
    return tried([&] {
        const Ref levels = attribute(attribute(frame, "columns").get(), "nlevels");
        return From<std::int64_t>::convert(levels.get()) > 1;
    });
}

// For a frame in which a name stands for several columns, or for none.
std::string advice_on_several(PyObject* frame) {
    return have_levels(frame)
               ? "the frame has several columns of this name: `frame.xs(\"BTC\", axis=1, level=1)` gives those of one symbol"
               : "the frame has several columns of this name: `frame.loc[:, ~frame.columns.duplicated()]` keeps the first";
}
std::vector<std::string> advice_on_none(PyObject* frame) {
    return {have_levels(frame) ? "`frame[\"BTC\"]` gives the columns of one symbol"
                               : "any other column serves as `{\"close\": frame[\"price\"]}`"};
}

// A column under its name as it stands, capitalised or in capitals.
std::optional<Column> find_column(const Table& frame, const std::string& name) {
    const auto upper = [](char letter) { return static_cast<char>(letter - 'a' + 'A'); };
    std::string capitalised = name, capitals = name;
    capitalised[0] = upper(name[0]);
    std::ranges::transform(name, capitals.begin(), upper);
    for (const std::string& key : {name, capitalised, capitals}) {
        const Ref column = frame.column(key);
        if (!column) continue;
        try {
            return Column::of(column.get(), name);
        } catch (const PythonError&) {
            add_advice([&] { return Table(column.get()) ? advice_on_several(frame.rows()) : ""; });
            throw;
        }
    }
    return std::nullopt;
}

Column close_of(const Table& frame) {
    auto close = find_column(frame, "close");
    if (!close) raise_with_notes(PyExc_ValueError, kNoClose, advice_on_none(frame.rows()));
    return std::move(*close);
}

// For who passes a frame where several series are read, or a dict of frames, which give their names one by one. A list of
// frames, or of rows as dicts from names to prices, is no better.
constexpr const char* kOneDictABar =
    "pass one dict a bar: `[{\"BTC\": Candle(*bar)} for bar in frame[[\"open\", \"high\", \"low\", \"close\", "
    "\"volume\"]].to_numpy().tolist()]`";

bool is_frame_or_row(PyObject* item) {
    const Table table(item);
    return table && (!PyDict_Check(item) || table.column("close"));
}

// The same for a frame that has the closes of several symbols side by side.
std::string advice_on_frame(const Table& frame) {
    const bool has_close = frame.column("close") || frame.column("Close");
    if (PyDict_Check(frame.rows()) || have_levels(frame.rows()) || has_close) return kOneDictABar;
    const bool is_of_polars = offers(frame.rows(), "to_dicts");
    return fill(
        "closes become one dict a bar: `[{symbol: Candle(close, close, close, close, 0) for symbol, close in day.items() "
        "if close {}} for day in frame.{}]`",
        is_of_polars ? "is not None" : "== close", is_of_polars ? "to_dicts()" : "to_dict(\"records\")");
}

std::string advice_on_item(PyObject* item) {
    if (is_frame_or_row(item)) return kOneDictABar;
    return PyDict_Check(item) ? "a bar is a candle, also of a single price: `{\"BTC\": Candle(5, 5, 5, 5, 0)}`"
                              : "";
}

Table checked_series(PyObject* data) {
    if (const Table series(data); !series) return expect_one_series(series), series;
    raise(
        PyExc_TypeError,
        "an identity-rooted indicator consumes a 1-D numeric series (list, NumPy array, or pandas/polars Series), "
        "not a DataFrame or dict.");
}

}  // namespace

std::optional<std::size_t> CandleColumns::find_row(auto is_odd) {
    if (!open_ && !high_ && !low_) return std::nullopt;
    for (std::size_t at = 0; at < looked_at(); at += kSlice) {
        const Bars rows = slice(at, std::min(kSlice, size() - at));
        for (std::size_t row = 0; row < rows.size(); ++row) {
            if (is_odd(rows[row])) return at + row;
        }
    }
    return std::nullopt;
}

std::optional<Gap> CandleColumns::find_gap() {
    // Nearly always a look at each column tells that there is none.
    const auto is_whole = [&](const auto& column) {
        return !column || are_numbers(column->values().data(), 1, looked_at());
    };
    if (is_whole(&close_) && is_whole(open_) && is_whole(high_) && is_whole(low_)) return std::nullopt;
    const auto row = find_row([](const Candle& bar) { return gap_in(bar) != nullptr; });
    if (!row) return std::nullopt;
    return Gap{*row, doubt_about_gap(gap_in(slice(*row, 1)[0]), fill("row {}", *row))};
}

CandleColumns::CandleColumns(PyObject* data, bool is_for_run)
    : CandleColumns(checked_frame(data), is_for_run) {}
CandleColumns::CandleColumns(const Table& frame, bool is_for_run)
    : dates_(dates_of(frame)),
      close_(close_of(frame)),
      open_(find_column(frame, "open")),
      high_(find_column(frame, "high")),
      low_(find_column(frame, "low")),
      volume_(find_column(frame, "volume")) {
    const std::pair<const char*, const std::optional<Column>*> others[] = {
        {"open", &open_}, {"high", &high_}, {"low", &low_}, {"volume", &volume_}};
    for (const auto& [name, column] : others) {
        if (!*column || (*column)->size() == size()) continue;
        raise(PyExc_ValueError,
              fill("'{}' has length {} but 'close' has length {}", name, (*column)->size(), size()));
    }
    warn_of_columns(is_for_run);
    warn_each(dates_.doubts);
    if (!is_for_run) return;
    if (const std::optional<Gap> gap = find_gap()) warn(gap->doubt);
    const auto has_slip = [](const Candle& bar) { return !spans(bar, bar.open); };
    if (const auto row = find_row(has_slip)) warn(doubt_about_open(slice(*row, 1)[0], fill("row {}", *row)));
    warn_each(doubts_about_closes(closes_outside(), looked_at()));
    warn_each(doubts_about_splits());
    if (dates_.doubts.empty()) warn_each(doubts_about_order());
}

// A misspelt `high` would make every range smaller. Who leaves out more has chosen what he needs.
void CandleColumns::warn_of_columns(bool is_for_run) const {
    std::vector<std::string> there, absent;
    for (const auto& [name, column] : {std::pair("open", &open_), {"high", &high_}, {"low", &low_}}) {
        (*column ? there : absent).push_back(fill("`{}`", name));
    }
    if (absent.size() != 1 || (!open_ && !is_for_run)) return;
    warn(fill("the frame has no column {}, though it has {}: what is known of open and close stands for that",
              absent.front(), joined(there, " and ")));
}

Doubts CandleColumns::doubts_about_splits() {
    const Column& open = open_ ? *open_ : close_;
    for (std::size_t row = kAroundSplit; row + kAroundSplit <= size(); ++row) {
        if (!jumps(close_[row - 1], open[row])) continue;
        const Bars bars = slice(row - kAroundSplit, 2 * kAroundSplit);
        std::vector<Candle> around;
        for (std::size_t i = 0; i < bars.size(); ++i) around.push_back(bars[i]);
        const std::span all(around);
        Doubts told =
            doubts_about_jump(all.first(kAroundSplit), all.subspan(kAroundSplit), fill("row {}", row));
        if (!told.empty()) return told;
    }
    return {};
}

Doubts CandleColumns::doubts_about_order() {
    std::vector<Candle> candles;
    for (std::size_t at = 0; open_ && at < std::min(size(), kTellingBars); at += kSlice) {
        const Bars rows = slice(at, std::min(kSlice, size() - at));
        for (std::size_t row = 0; row < rows.size(); ++row) candles.push_back(rows[row]);
    }
    return torvex::doubts_about_order(candles);
}

std::size_t CandleColumns::closes_outside() {
    std::size_t outside = 0;
    for (std::size_t at = 0; high_ && low_ && at < looked_at(); at += kSlice) {
        const Bars rows = slice(at, std::min(kSlice, size() - at));
        for (std::size_t row = 0; row < rows.size(); ++row) outside += !spans(rows[row], rows[row].close);
    }
    return outside;
}

Bars CandleColumns::slice(std::size_t at, std::size_t count) {
    const auto part_of = [&](const Column& column) { return column.values().data() + at; };
    const double* close = part_of(close_);
    const double* open = open_ ? part_of(*open_) : close;
    const auto extreme = [&](const std::optional<Column>& column, auto& room, auto of_both) -> const double* {
        if (column) return part_of(*column);
        if (!open_) return close;
        for (std::size_t i = 0; i < count; ++i) room[i] = of_both(open[i], close[i]);
        return room.data();
    };
    const double* high = extreme(high_, highs_, [](double a, double b) { return std::max(a, b); });
    const double* low = extreme(low_, lows_, [](double a, double b) { return std::min(a, b); });
    const double* volume = volume_ ? part_of(*volume_) : no_volume_.data();
    return Bars::in_columns({open, high, low, close, volume}, count);
}

Input<double>::Input(PyObject* data)
    : dates_(dates_of(checked_series(data))), column_(Column::of(data, "input")) {
    warn_each(dates_.doubts);
}

RowDates Input<Snapshot>::dates() const {
    const auto time_of = [](const Snapshot& bar) {
        const Atom* timed = bar.timed_atom();
        return timed && timed->time ? timed->time->as_text() : "";
    };
    if (snapshots_.empty()) return {};
    return {time_of(snapshots_.front()), time_of(snapshots_.back())};
}

std::vector<Snapshot> snapshots_from_sequence(PyObject* data, bool is_for_run) {
    const Ref iterator = iterator_over(data);
    if (!iterator) {
        raise_with_notes(PyExc_TypeError,
                         "snapshot-rooted feed(): expected an iterable of Snapshot (or dict) values",
                         {is_wallet(data) ? kWalletFirst : kOneDictABar});
    }
    std::vector<Snapshot> snapshots;
    while (const Ref item = next_item(iterator)) {
        // The interpreter sees no signal while it iterates over a list.
        checked(PyErr_CheckSignals());
        try {
            snapshots.push_back(extract_snapshot(item.get()));
        } catch (const PythonError&) {
            add_advice([&] {
                const Table frame(data);
                return frame ? advice_on_frame(frame) : advice_on_item(item.get());
            });
            throw;
        }
    }
    warn_each(doubts_about(snapshots));
    if (is_for_run) warn_each(doubts_about_prices(snapshots));
    return snapshots;
}

}  // namespace torvex::python
