// Whole series as chains take them: all rows are read from Python first, and then handed out in slices.
#pragma once

#include <array>
#include <optional>

#include "evaluation/outcome_doubts.h"
#include "evaluation/price_doubts.h"
#include "evaluation/run_doubts.h"
#include "evaluation/year_doubts.h"
#include "python/src/feed/column.h"
#include "python/src/feed/dates.h"
#include "runtime/chain.h"

namespace torvex::python {

// The bars of a pandas or polars frame, or of a dict of columns. Only `close` must be there: an absent open is
// the close, absent extremes are those of open and close, and an absent volume is 0. The caller is warned of what he may
// not have meant by them.
class CandleColumns {
public:
    // A run fills at the open, and looks at all prices. An indicator may read but some of them.
    explicit CandleColumns(PyObject* data, bool is_for_run = false);

    std::optional<Gap> find_gap();
    std::size_t closes_outside();
    Doubts doubts_about_splits();
    Doubts doubts_about_order();

    std::size_t size() const { return close_.size(); }
    const RowDates& dates() const { return dates_; }
    Closes closes() const {
        Closes closes = closes_of(close_.values());
        closes.have_volume = have_volume();
        closes.bars_a_year = bars_a_year(size(), time_of(dates_.first), time_of(dates_.last));
        return closes;
    }
    bool have_volume() const {
        return volume_ && std::ranges::any_of(volume_->values(), [](double volume) { return volume != 0.0; });
    }

    // At most kSlice bars, which lie there until the next are asked for.
    Bars slice(std::size_t at, std::size_t count);

private:
    CandleColumns(const Table& frame, bool is_for_run);

    std::optional<std::size_t> find_row(auto is_odd);
    void warn_of_columns(bool is_for_run) const;
    // Of a very long frame only the beginning: to look through the rest would take as long as to feed it.
    std::size_t looked_at() const { return std::min<std::size_t>(size(), 20'000); }

    RowDates dates_;
    Column close_;
    std::optional<Column> open_, high_, low_, volume_;
    std::array<double, kSlice> highs_, lows_, no_volume_{};  // in place of columns that are absent
};

// The input of a chain that takes In, in slices of at most kSlice rows.
template <class In>
class Input;

template <>
class Input<Candle> : public CandleColumns {
public:
    using CandleColumns::CandleColumns;
};

template <>
class Input<Atom> {
public:
    explicit Input(PyObject* data) : columns_(data) {}
    std::size_t size() const { return columns_.size(); }
    const RowDates& dates() const { return columns_.dates(); }
    std::optional<Gap> find_gap() { return columns_.find_gap(); }
    bool have_volume() const { return columns_.have_volume(); }
    std::uint8_t carried_beside_prices() const { return 0; }
    Atoms slice(std::size_t at, std::size_t count) { return {columns_.slice(at, count), room_.data()}; }

private:
    CandleColumns columns_;
    std::array<Atom, kSlice> room_;
};

template <>
class Input<double> {
public:
    explicit Input(PyObject* data);
    std::size_t size() const { return column_.size(); }
    const RowDates& dates() const { return dates_; }
    std::span<const double> slice(std::size_t at, std::size_t count) const {
        return column_.values().subspan(at, count);
    }

private:
    RowDates dates_;
    Column column_;
};

// The snapshots of any iterable, read once. The caller is warned of what he may not have meant by them. A run looks at
// all prices.
std::vector<Snapshot> snapshots_from_sequence(PyObject* data, bool is_for_run = true);

template <>
class Input<Snapshot> {
public:
    explicit Input(PyObject* data) : snapshots_(snapshots_from_sequence(data, false)) {}
    std::size_t size() const { return snapshots_.size(); }
    RowDates dates() const;
    std::optional<Gap> find_gap(const SeriesSet& read) const { return torvex::find_gap(snapshots_, read); }
    bool have_volume() const { return closes_of(snapshots_).have_volume; }
    std::uint8_t carried_beside_prices() const { return torvex::carried_beside_prices(snapshots_); }
    Doubts absent_series(const SeriesSet& read) const { return doubts_about_absent(read, snapshots_); }
    std::span<const Snapshot> slice(std::size_t at, std::size_t count) const {
        return std::span(snapshots_).subspan(at, count);
    }

private:
    std::vector<Snapshot> snapshots_;
};

}  // namespace torvex::python
