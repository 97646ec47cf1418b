// One metric of every run of a grid: what its points are ranked by.
#pragma once

#include <span>

#include "metrics/metric.h"
#include "sweep/breadth.h"
#include "sweep/score_table.h"

namespace torvex {

// Several voices may speak for a point: the members of a panel, or the windows of a single run. A remainder of a
// few bars can have any Sharpe ratio, so what has less than half the bars of the median beside it has no say. Neither
// does one lucky day stand for a year: where most of those with a say have no value, the point has none.
class Scores {
public:
    struct Voice {
        std::uint64_t bars;                // 0 where it is silent
        std::vector<std::uint64_t> parts;  // the bars of each part that was measured by itself, too
    };

    Scores(std::size_t points, std::vector<Voice> voices);

    std::size_t points() const { return is_ruined_.size() / voices_.size(); }
    const std::vector<Voice>& voices() const { return voices_; }
    bool has_say(std::size_t voice) const;

    // What was measured of a run as a whole, and then of its parts. Different threads may write to different
    // points.
    std::span<MaybeReal> of(std::size_t point, std::size_t voice) {
        return std::span(values_).subspan(point * width_ + starts_[voice], 1 + voices_[voice].parts.size());
    }
    std::span<const MaybeReal> of(std::size_t point, std::size_t voice) const {
        return const_cast<Scores&>(*this).of(point, voice);
    }
    void ruin(std::size_t point, std::size_t voice) { is_ruined_[point * voices_.size() + voice] = 1; }
    bool is_ruined(std::size_t point, std::size_t voice) const {
        return is_ruined_[point * voices_.size() + voice];
    }
    bool is_ruined(std::size_t point) const;  // by any of its voices
    bool any() const;                         // whether any point has a value

    // The mean of the voices, and the worse for every deviation between them that is charged. None for a point
    // that ruined any.
    MaybeReal key(std::size_t point, Better better, double risk_aversion) const;

    // The points in rows, the voices as members: with the parts of each run where they say anything.
    ScoreTable table() const;

private:
    // Of those with a say. Empty for a point that has none.
    std::vector<double> values_of(std::size_t point) const;

    std::vector<Voice> voices_;
    std::uint64_t fewest_bars_ = 1;    // of a voice that has a say
    std::vector<std::size_t> starts_;  // of each voice's values among those of a point
    std::size_t width_ = 0;
    std::vector<MaybeReal> values_;
    std::vector<std::uint8_t> is_ruined_;
};

// A point's mean over the members of a panel once each member's own level is taken away.
struct DemeanedScore {
    double mean, std;
    std::uint64_t defined;  // members with a value
    std::uint64_t members;
};
std::vector<std::optional<DemeanedScore>> demeaned_scores(const Decomposition& fit);

// How many independent searches it comes to that each member chooses for itself.
std::optional<PanelBreadth> selection_breadth(const Decomposition& fit);

}  // namespace torvex
