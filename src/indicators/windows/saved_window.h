// What the saved forms of windows and smoothing states have in common.
#pragma once

#include "base/records.h"

namespace torvex {

// A state belongs to one period; it is refused by a window of another.
Status expect_period(std::uint64_t saved, std::uint64_t configured);

// The checks of a saved window, in the order in which they are reported.
Status expect_window(std::uint64_t saved_period, std::size_t samples, std::uint64_t configured_period,
                     const char* zero_period);

// Where the oldest value lies, for a window whose sums run over the slots: they round by it, and a loaded one
// is to go on with the same bits. Left out where that is the first slot.
using SavedHead = std::optional<std::uint64_t>;
inline SavedHead saved_head(std::size_t first_slot) {
    return first_slot ? SavedHead(first_slot) : std::nullopt;
}

// What the records of all windows begin with: their period, and the held values from the oldest on.
template <class T>
struct SavedWindow {
    std::uint64_t period = 0;
    std::vector<T> window;

    static constexpr auto fields() {
        return std::tuple{state("period", &SavedWindow::period), gappy_state("window", &SavedWindow::window)};
    }
};

// Reads the record of a window of the given period.
template <class Record>
Result<Record> load_window(const Json& saved, std::uint64_t period,
                           const char* zero_period = "window period must be greater than zero") {
    Record read;
    Status status = load(saved, read);
    if (status) status = expect_window(read.period, read.window.size(), period, zero_period);
    if (!status) return std::unexpected(std::move(status.error()));
    return read;
}

}  // namespace torvex
