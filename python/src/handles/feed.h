// Runs a handle over a whole input.
#pragma once

#include "evaluation/rule_doubts.h"
#include "indicators/windows/least_variance.h"
#include "python/src/feed/input.h"
#include "python/src/feed/output.h"
#include "python/src/handles/handles.h"

namespace torvex::python {

// A price that is NaN matters to an indicator which reads it: that has no value there, or on the next row.
std::optional<Gap> gap_in(auto& input, const SeriesSet& read) {
    if constexpr (requires { input.find_gap(read); }) return input.find_gap(read);
    if constexpr (requires { input.find_gap(); }) return input.find_gap();
    return std::nullopt;
}
bool lacks_value(const auto& output) {
    if (lacks_bar(output)) return false;
    if constexpr (requires { std::isnan(*output); }) return !output || std::isnan(*output);
    return !output;
}

bool remembers(const auto& chain) { return chain->readiness().stable_bars() > 1; }

// Warns of what the input lacks that the chain reads, and of rows that it has been fed before.
void warn_of_input(auto& handle, const auto& chain, auto& input) {
    if constexpr (requires { input.carried_beside_prices(); }) {
        const std::uint8_t reads = chain->shape().reads_more;
        const std::uint8_t lacks = reads ? reads & ~input.carried_beside_prices() : 0;
        warn_each(doubts_about_reader("this indicator", lacks));
    }
    if constexpr (requires { input.absent_series(chain->shape().series); }) {
        warn_each(input.absent_series(chain->shape().series));
    }
    if constexpr (requires { input.have_volume(); }) {
        if (chain->shape().reads_volume && input.size() > 0 && !input.have_volume()) warn(kNoVolume);
    }
    if (chain->shape().compares_in_vain) warn(kComparesInVain);
    if (const char* number = chain->shape().in_percent) warn(doubt_about_percent(number));
    if (remembers(chain)) warn_each(doubts_about_past("this indicator", handle.fed_until, input.dates()));
}

// What only the feed shows: that the chain reads prices which are missing, or that move too little for it.
template <class Out>
class OutputDoubts {
public:
    OutputDoubts(const auto& chain, auto& input) : gap_(gap_in(input, chain->shape().series)) {
        const std::size_t first_value = std::max<std::uint64_t>(chain->readiness().warm_up_bars, 1) - 1;
        if (gap_) shows_at_ = std::max(gap_->row, first_value);
    }

    void look(std::size_t at, Slice<Out> outputs) {
        if (!gap_) return;
        const std::size_t end = std::min(at + outputs.size(), shows_at_ + 2);
        for (std::size_t row = std::max(at, shows_at_); row < end; ++row) {
            reads_gap_ |= lacks_value(outputs[row - at]);
        }
    }

    void warn(std::size_t rows) const {
        if (reads_gap_) python::warn(gap_->doubt);
        if (sees_little(taken_for_equal - taken_before_, rows)) python::warn(kTinyMoves);
    }

private:
    std::optional<Gap> gap_;
    bool reads_gap_ = false;
    std::size_t shows_at_ = 0;
    std::uint64_t taken_before_ = taken_for_equal;
};

// Warns of the same before the chain has taken in a row, by a copy that goes ahead.
template <class Out>
void warn_ahead(auto chain, auto& input) {
    RunCells own;
    chain->join_run(own);
    OutputDoubts<Out> doubts(chain, input);
    SliceRoom<Out> room;
    for (std::size_t at = 0; at < input.size(); at += kSlice) {
        doubts.look(at, chain->update_slice(input.slice(at, std::min(kSlice, input.size() - at)), room));
    }
    doubts.warn(input.size());
}

// Calls begin(rows) when the whole input has been read. Then each slice of outputs has room(row), and write(row, outputs)
// takes it from there, or from where it lies.
template <class Out, class... Constant>
void feed_rows(Carrier<Out, Constant...>& handle, PyObject* data, auto begin, auto room, auto write) {
    const auto each_slice = [&](std::size_t rows, auto outputs) {
        begin(rows);
        for (std::size_t at = 0; at < rows; at += kSlice) {
            write(at, outputs(at, std::min(kSlice, rows - at)));
        }
    };
    const auto feed_chain = [&](auto& chain) {
        Input<typename std::remove_reference_t<decltype(chain)>::Input> input(data);
        warn_of_input(handle, chain, input);
        warn_each(doubts_about_days(chain->shape().built_of, data));
        const bool are_raised = are_warnings_raised();
        if (are_raised) warn_ahead<Out>(chain, input);
        OutputDoubts<Out> doubts(chain, input);
        each_slice(input.size(), [&](std::size_t at, std::size_t count) {
            const Slice<Out> outputs = chain->update_slice(input.slice(at, count), room(at));
            doubts.look(at, outputs);
            return outputs;
        });
        if (!are_raised) doubts.warn(input.size());
        if (const std::string last = input.dates().last; remembers(chain) && !last.empty())
            handle.fed_until = last;
    };
    std::visit(
        [&]<class Held>(Held& held) {
            if constexpr (std::is_same_v<Held, Out>) {
                const std::vector<Maybe<Held>> constants(kSlice, held);
                each_slice(CandleColumns(data).size(),
                           [&](std::size_t, std::size_t count) { return Slice<Held>(constants).first(count); });
            } else {
                feed_chain(held);
            }
        },
        handle);
}

// What the documentation of every feed ends with.
inline const std::string what_it_takes =
    "\n\nA chain over bars takes a pandas or polars frame or a dict of columns: `close`, and where they are\n"
    "there `open`, `high`, `low` and `volume`, each also as `Close` or `CLOSE`. A row without any price is no bar,\n"
    "as in a frame that was joined to another. A chain that starts at `identity()` takes a series or a list of\n"
    "numbers, and one that reads a `pick()` a sequence of `Snapshot`s or dicts.\n\n"
    "Where there is no value yet, a series has NaN. Polars takes that for larger than all numbers, so that\n"
    "`close < average` holds there: `fill_nan(None)` makes a null of it.\n\n"
    "A second call goes on where the first ended; `reset()` starts anew. So where `transform` of pandas or `over` of\n"
    "polars asks for several series, each wants a handle of its own: `lambda s: sma(identity(), 20).feed(s)`.";

Ref feed(AnySource& handle, PyObject* data);
Ref feed(AnySignal& handle, PyObject* data);
Ref feed(AnyMulti& handle, PyObject* data);

}  // namespace torvex::python
