#include "sweep/clock.h"

#include <algorithm>
#include <numeric>

#include "base/text.h"

namespace torvex {
namespace {

std::size_t before(std::span<const std::int64_t> times, std::int64_t time) {
    return std::ranges::lower_bound(times, time) - times.begin();
}

Result<std::vector<std::int64_t>> bar_times(const PanelMember& member) {
    std::vector<std::int64_t> times;
    for (const Snapshot& bar : member.market.bars()) {
        const Atom* timed = bar.timed_atom();
        if (!timed || !timed->time) {
            return std::unexpected(
                Refusal(
                    fill("pooled panel: member `{}` has no bar time at index {} — pooling lays folds out on a "
                         "shared clock, so every member's bars must carry a `time`",
                         member.name, times.size()))
                    .noting("in Python: `Atom(candle, time=milliseconds)` in place of the candle alone"));
        }
        times.push_back(timed->time->milliseconds);
    }
    const auto unordered = std::ranges::adjacent_find(times, std::greater_equal());
    if (unordered == times.end()) return times;
    return refuse(
        fill("pooled panel: member `{}` is not strictly ascending in time at index {} ({} then {}) — a "
             "member's bars must be ordered and de-duplicated before pooling",
             member.name, unordered - times.begin() + 1, unordered[0], unordered[1]));
}

}  // namespace

Clock::Clock(std::vector<std::vector<std::int64_t>> members, std::uint64_t readiness)
    : members_(std::move(members)), readiness_(readiness) {
    for (const auto& times : members_) times_.insert(times_.end(), times.begin(), times.end());
    if (members_.size() == 1) return;
    std::ranges::sort(times_);
    const auto repeated = std::ranges::unique(times_);
    times_.erase(repeated.begin(), repeated.end());
}

Status check_times(std::span<const PanelMember> members) {
    for (const PanelMember& member : members) {
        if (auto times = bar_times(member); !times) return std::unexpected(std::move(times.error()));
    }
    return {};
}

Result<Clock> Clock::of_panel(std::span<const PanelMember> members, std::uint64_t readiness) {
    std::vector<std::vector<std::int64_t>> times;
    std::optional<std::int64_t> first_ready;
    for (const PanelMember& member : members) {
        auto own = bar_times(member);
        if (!own) return std::unexpected(std::move(own.error()));
        if (own->size() > readiness) {
            first_ready = std::min(first_ready.value_or((*own)[readiness]), (*own)[readiness]);
        }
        times.push_back(std::move(*own));
    }
    if (!first_ready) {
        return refuse(
            fill("pooled panel: no member has more than {} bars, which is the grid's readiness requirement — "
                 "every member would be warming up for its whole history",
                 readiness));
    }
    Clock clock(std::move(times), readiness);
    clock.skipped_ = before(clock.times_, *first_ready);
    return clock;
}

Clock Clock::of_stream(std::uint64_t bars, std::uint64_t readiness) {
    std::vector<std::int64_t> numbers(bars);
    std::iota(numbers.begin(), numbers.end(), 0);
    Clock clock({std::move(numbers)}, readiness);
    clock.skipped_ = readiness;
    return clock;
}

BarRange Clock::bars_of(std::size_t member, const BarRange& range) const {
    const std::span<const std::int64_t> times = members_[member];
    if (range.start >= range.end || range.start >= size()) return {};
    const BarRange bars{std::max<std::uint64_t>(before(times, times_[range.start]), readiness_),
                        range.end < size() ? before(times, times_[range.end]) : times.size()};
    return bars.start < bars.end ? bars : BarRange();
}

}  // namespace torvex
