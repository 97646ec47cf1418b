// How long rules wait until their start no longer shows: each for bars of the series that it reads. Where every bar
// carries all of these, that is as long as the slowest rule takes.
#pragma once

#include "base/fields.h"
#include "runtime/chain.h"
#include "snapshot/bars_ahead.h"

namespace torvex {

class Patience {
public:
    // A rule may read how a strategy has done. Where that goes by a single series, its bars count for the rule, too.
    template <class Out>
    void add(const Chain<Snapshot, Out>& rule, const SeriesSet& strategy = {}) {
        const std::size_t first = waits_.size();
        rule->add_waits(waits_);
        series_ |= rule->shape().series;
        most_ = std::max(most_, rule->readiness().stable_bars());
        if (strategy.has_several()) return;
        for (Wait& wait : std::span(waits_).subspan(first)) {
            if (wait.series.is_none() && wait.need.stable_bars()) series_ |= wait.series |= strategy;
        }
    }

    // Takes in a bar that counts for the rules.
    void take(const Snapshot& bar) {
        if (!is_over()) wait_for(bar);
        bars_ = saturating_add(bars_, 1);
    }
    void take(const BarsAhead& bars) {
        const bool are_even = is_over() || (seen_.empty() && series_.are_all_in(bars.now()));
        if (are_even) return void(bars_ = saturating_add(bars_, bars.size()));
        for (const Snapshot& bar : bars) take(bar);
    }
    bool is_over() const { return seen_.empty() && bars_ >= most_; }
    // After how many more bars it surely lasts.
    std::uint64_t lasting_bars() const { return seen_.empty() && bars_ < most_ ? most_ - bars_ - 1 : 0; }

    void end() { bars_ = most_, seen_.clear(); }
    void clear();
    Json save() const;  // the number of bars, and while they are uneven what each wait has seen of them
    Status load(const Json& saved);

private:
    void wait_for(const Snapshot& bar);
    void count(auto carries);
    bool is_over(std::size_t wait) const { return seen_[wait] >= waits_[wait].need.stable_bars(); }

    Waits waits_;
    SeriesSet series_;
    std::uint64_t most_ = 0;  // bars, if none lacks a series

    std::uint64_t bars_ = 0;
    // By each wait, from the first bar that lacked a series until all are over.
    std::vector<std::uint64_t> seen_;
};

// Of the chains among the fields of some rules.
Patience patience_of(const auto& rules) {
    Patience patience;
    each_chain(rules, [&](const auto& chain) { patience.add(chain); });
    return patience;
}

}  // namespace torvex
