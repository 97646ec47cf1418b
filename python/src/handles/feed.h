// Runs a handle over a whole input.
#pragma once

#include "evaluation/rule_doubts.h"
#include "python/src/feed/input.h"
#include "python/src/feed/output.h"
#include "python/src/handles/handles.h"

namespace torvex::python {

// Whether a statistic has found no movement: it is exactly 0 all the time, or 1 for a ratio.
inline bool sees_little(Slice<double> outputs) {
    constexpr std::size_t some = 20;
    const auto is_always = [&](double value) {
        return std::ranges::all_of(outputs, [&](MaybeReal output) { return output && *output == value; });
    };
    return outputs.size() >= some && (is_always(0.0) || is_always(1.0));
}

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

// Calls begin(rows) when the whole input has been read, and then write(row, values) for each slice of outputs.
template <class Out, class... Constant>
void feed_rows(Carrier<Out, Constant...>& handle, PyObject* data, auto begin, auto write) {
    std::visit(
        [&]<class Held>(Held& held) {
            Maybe<Out> room[kSlice];
            const auto each_slice = [&](std::size_t rows, auto outputs) {
                begin(rows);
                for (std::size_t at = 0; at < rows; at += kSlice) {
                    write(at, outputs(at, std::min(kSlice, rows - at)));
                }
            };
            if constexpr (std::is_same_v<Held, Out>) {
                std::fill_n(room, kSlice, Maybe<Out>(held));
                each_slice(CandleColumns(data).size(),
                           [&](std::size_t, std::size_t count) { return Slice<Out>(room, count); });
            } else {
                Input<typename Held::Input> input(data);
                if constexpr (requires { input.carried_beside_prices(); }) {
                    const std::uint8_t reads = held->shape().reads_more;
                    const std::uint8_t lacks = reads ? reads & ~input.carried_beside_prices() : 0;
                    warn_each(doubts_about_reader("this indicator", lacks));
                }
                if constexpr (requires { input.have_volume(); }) {
                    if (held->shape().reads_volume && input.size() > 0 && !input.have_volume()) warn(kNoVolume);
                }
                if (held->shape().compares_in_vain) warn(kComparesInVain);
                if (const bool remembers = held->readiness().stable_bars() > 1; remembers) {
                    const RowDates& dates = input.dates();
                    warn_each(doubts_about_past("this indicator", handle.fed_until, dates));
                    if (!dates.last.empty()) handle.fed_until = dates.last;
                }
                const std::optional<Gap> gap = gap_in(input, held->shape().series);
                const std::size_t first_value = std::max<std::uint64_t>(held->readiness().warm_up_bars, 1) - 1;
                const std::size_t shows_at = gap ? std::max(gap->row, first_value) : input.size();
                bool reads_gap = false;
                Slice<Out> last;
                each_slice(input.size(), [&](std::size_t at, std::size_t count) {
                    last = held->update_slice(input.slice(at, count), room);
                    for (std::size_t row = std::max(at, shows_at); row < std::min(at + count, shows_at + 2);
                         ++row) {
                        reads_gap |= lacks_value(last[row - at]);
                    }
                    return last;
                });
                if (reads_gap) warn(gap->doubt);
                if constexpr (std::is_same_v<Out, double>) {
                    const bool may_overlook = held->shape().ignores_tiny && sees_little(last);
                    if (may_overlook && input.closes().are_tiny()) warn(kTinyPrices);
                }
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
    "A second call goes on where the first ended; `reset()` starts anew.";

Ref feed(AnySource& handle, PyObject* data);
Ref feed(AnySignal& handle, PyObject* data);
Ref feed(AnyMulti& handle, PyObject* data);

}  // namespace torvex::python
