#include "strategies/patience.h"

#include <algorithm>
#include <ranges>

namespace torvex {

void Patience::take(const Snapshot& bar) {
    if (seen_.empty() && bars_ < most_ && !series_.are_all_in(bar)) {
        seen_.resize(waits_.size());
        for (std::uint64_t even = 0; even < bars_; ++even) count([](const SeriesSet&) { return true; });
    }
    bars_ = saturating_add(bars_, 1);
    if (!seen_.empty()) count([&](const SeriesSet& series) { return series.are_all_in(bar); });
}

// Backwards, so that a wait begins on the bar after those before it have ended.
void Patience::count(auto carries) {
    const auto all_over = [&](std::size_t first, std::size_t end) {
        return std::ranges::all_of(std::views::iota(first, end), [&](std::size_t i) { return is_over(i); });
    };
    for (std::size_t i = waits_.size(); i-- > 0;) {
        if (!is_over(i) && all_over(waits_[i].first, i) && carries(waits_[i].series)) ++seen_[i];
    }
    if (all_over(0, waits_.size())) seen_.clear();
}

void Patience::clear() {
    bars_ = 0;
    seen_.clear();
}

Json Patience::save() const {
    if (seen_.empty()) return bars_;
    std::vector<std::uint64_t> counts{bars_};
    counts.insert(counts.end(), seen_.begin(), seen_.end());
    return torvex::save(counts);
}

Status Patience::load(const Json& saved) {
    std::vector<std::uint64_t> counts(1);
    Status status = saved.list() ? torvex::load(saved, counts) : torvex::load(saved, counts.front());
    if (!status) return status;
    if (counts.size() != 1 && counts.size() != waits_.size() + 1)
        return refuse(invalid_length(counts.size(), fill("{} counts", waits_.size() + 1)));
    bars_ = counts.front();
    seen_.assign(counts.begin() + 1, counts.end());
    return {};
}

}  // namespace torvex
