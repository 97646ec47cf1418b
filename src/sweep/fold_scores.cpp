#include "sweep/fold_scores.h"

namespace torvex {
namespace {

// A run's windows in a fold, by which its scores are told from chance: up to four, of thirty bars at least.
std::vector<BarRange> parts_of(const BarRange& range) {
    const std::uint64_t count = std::min<std::uint64_t>(range.size() / 30, 4);
    if (count < 2) return {};
    std::vector<BarRange> parts;
    const std::uint64_t bars = range.size() / count;
    for (std::uint64_t start = range.start; parts.size() < count; start += bars) {
        parts.push_back({start, start + bars});
    }
    parts.back().end = range.end;
    return parts;
}

}  // namespace

FoldScores::FoldScores(const Trials& trials, const Clock& clock, std::span<const Fold> folds, const RankBy& by)
    : trials_(trials), by_(by) {
    for (const Fold& fold : folds) {
        std::vector<BarRange>& ranges = ranges_.emplace_back();
        std::vector<Scores::Voice> voices;
        for (std::size_t member = 0; member < trials.members.size(); ++member) {
            ranges.push_back(clock.bars_of(member, fold.in_sample));
            voices.push_back({ranges.back().size(), {}});
            if (!by.shrink) continue;
            for (const BarRange& part : parts_of(ranges.back())) voices.back().parts.push_back(part.size());
        }
        scores_.emplace_back(trials.grid.size(), std::move(voices));
    }
    if (needed_losses(by.metric)) earned_ = scores_;
}

SearchStatus FoldScores::fill(const std::atomic<bool>& stop) {
    const auto run = [&](const Trials::Pair& pair) -> Status {
        const Result<RunReport> report = trials_.run(pair, stop);
        if (!report) return std::unexpected(report.error());
        note(*report, pair);
        return {};
    };
    return trials_.each(run, stop);
}

MaybeReal FoldScores::value_of(const RunSlice& slice) const {
    static thread_local RunFacts facts;
    facts.turn_to(slice, trials_.metrics);
    const MaybeReal value = by_.metric.row().value(facts);
    return value ? if_finite(*value) : value;
}

void FoldScores::note(const RunReport& report, const Trials::Pair& pair) {
    const auto [point, member] = pair;
    Slicer slicer(report);
    Beginner beginner(trials_.account, trials_.members[member].market);
    for (std::size_t fold = 0; fold < ranges_.size(); ++fold) {
        const BarRange& range = ranges_[fold][member];
        if (range.size() == 0) continue;
        const std::span<MaybeReal> values = scores_[fold].of(point, member);
        slicer.go_to(range.start);
        const RunSlice window = beginner.follow(Slicer(slicer).cut(range.start, range.end));
        values[0] = value_of(window);
        if (!earned_.empty()) earned_[fold].of(point, member).front() = window.total_return();
        if (window.ruin_bar) scores_[fold].ruin(point, member);
        if (values.size() == 1) continue;
        Slicer within = slicer;
        MaybeReal* value = &values[1];
        for (const BarRange& part : parts_of(range)) {
            *value++ = value_of(beginner.follow(within.cut(part.start, part.end)));
        }
    }
}

std::optional<PanelShrinkage> FoldScores::shrinkage() const {
    ScoreTable table(trials_.grid.size(), trials_.members.size());
    for (const Scores& scores : scores_) {
        for (std::size_t member = 0; member < table.members(); ++member) {
            if (!scores.has_say(member)) continue;
            for (std::size_t point = 0; point < table.rows(); ++point) {
                const MaybeReal value = scores.of(point, member).front();
                if (value) table.push(point, member, *value);
            }
        }
    }
    const std::optional<Decomposition> fit = table.decompose();
    return fit ? std::optional(fit->summary) : std::nullopt;
}

}  // namespace torvex
