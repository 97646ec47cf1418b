// The clock that the members of a panel share: every time at which any of them has a bar. Folds are laid out on
// it, so that each is the same span of the calendar for all, whenever a member begins, pauses or ends.
#pragma once

#include "sweep/folds.h"
#include "sweep/trials.h"

namespace torvex {

class Clock {
public:
    // Refuses bars without a time, or out of its order. The first `readiness` bars of a member belong to no fold.
    static Result<Clock> of_panel(std::span<const PanelMember> members, std::uint64_t readiness);

    // That of a single stream counts its bars.
    static Clock of_stream(std::uint64_t bars, std::uint64_t readiness);

    std::uint64_t size() const { return times_.size(); }
    std::uint64_t skipped() const { return skipped_; }  // before any member is ready

    // The bars that a member has in a range of the clock, as it counts them; (0, 0) for none.
    BarRange bars_of(std::size_t member, const BarRange& range) const;

    // When a member's bars were.
    std::span<const std::int64_t> times_of(std::size_t member) const { return members_[member]; }

private:
    Clock(std::vector<std::vector<std::int64_t>> members, std::uint64_t readiness);

    std::vector<std::vector<std::int64_t>> members_;
    std::vector<std::int64_t> times_;
    std::uint64_t readiness_;
    std::uint64_t skipped_ = 0;
};

// Refuses the bars of a panel that no clock can be made of.
Status check_times(std::span<const PanelMember> members);

}  // namespace torvex
