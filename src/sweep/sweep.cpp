#include "sweep/sweep.h"

#include <algorithm>
#include <numeric>

namespace torvex {
namespace {

MaybeReal finite(MaybeReal value) { return value ? if_finite(*value) : value; }

Scores scores_of(const Sweep& sweep, std::vector<Scores::Voice> voices, Metric metric) {
    const std::size_t columns = sweep.settings.window_columns().size();
    const bool by_window = sweep.settings.window > 0 && sweep.members.empty();
    Scores scores(sweep.grid.size(), std::move(voices));
    for (std::size_t point = 0; point < sweep.grid.size(); ++point) {
        const auto& [documents, windows] = sweep.judgements[point];
        const auto in_window = [&](std::size_t member, std::size_t window) {
            return finite(windows[member][window * columns]);
        };
        for (std::size_t voice = 0; voice < scores.voices().size(); ++voice) {
            const std::span<MaybeReal> values = scores.of(point, voice);
            values[0] = by_window ? in_window(0, voice) : finite(documents[voice][metric]);
            for (std::size_t part = 1; part < values.size(); ++part) values[part] = in_window(voice, part - 1);
        }
        for (std::size_t member = 0; member < documents.size(); ++member) {
            if (documents[member]["run.ruin_bar"]) scores.ruin(point, member);
        }
    }
    return scores;
}

// An amount of money counts what earlier windows have made.
bool hangs_on_growth(const Sweep& sweep, Scores scores, const RankBy& by) {
    const std::vector<Metric> columns = sweep.settings.window_columns();
    const std::size_t place = std::ranges::find(columns, kBefore) - columns.begin();
    for (std::size_t point = 0; point < scores.points(); ++point) {
        const std::vector<MaybeReal>& windows = sweep.judgements[point].windows.front();
        for (std::size_t window = 0; window < scores.voices().size(); ++window) {
            MaybeReal& amount = scores.of(point, window).front();
            if (amount) amount = if_finite(*amount / *windows[window * columns.size() + place]);
        }
    }
    const Result<Ranking> ranking = rank(sweep.grid, scores, by, nullptr);
    return ranking && best_first(ranking->keys, by.better()).front() != sweep.rows.front();
}

Status rank(Sweep& sweep, std::vector<Scores::Voice> voices, const RankBy& by) {
    const Scores scores = scores_of(sweep, std::move(voices), by.metric);
    const std::optional<Decomposition> fit = sweep.members.empty() ? std::nullopt : scores.table().decompose();
    if (fit) {
        sweep.shrinkage = fit->summary;
        sweep.demeaned = demeaned_scores(*fit);
        if (by.shrink) sweep.searches = selection_breadth(*fit);
    }
    Result<Ranking> ranking = rank(sweep.grid, scores, by, by.shrink && fit ? &*fit : nullptr);
    if (!ranking) return std::unexpected(std::move(ranking.error()));
    if (by.smoothing) {
        sweep.plateau = plateau_size(sweep.grid, ranking->smoothed, by.better(), by.smoothing->scales);
    }
    sweep.ranked = std::ranges::count_if(ranking->keys, &MaybeReal::has_value);
    sweep.rows = best_first(ranking->keys, by.better());
    const bool is_by_window = sweep.settings.window > 0 && sweep.members.empty();
    if (is_by_window && by.metric.row().is_money) sweep.hangs_on_growth = hangs_on_growth(sweep, scores, by);
    sweep.smoothed = std::move(ranking->smoothed);
    sweep.choices = std::move(ranking->choices);
    return {};
}

}  // namespace

SearchResult<Sweep> sweep(const Trials& trials, SweepSettings settings, const std::atomic<bool>& stop) {
    const Judges judges(trials, settings);
    std::vector<Scores::Voice> voices = judges.voices();
    Status status = trials.check();
    if (status) status = trials.grid.expect_room(judges.bytes_a_point());
    if (status && voices.empty()) {
        status = refuse(
            "optimize: first grid point produced no metrics document — the strategy may not run over the "
            "provided data (empty snapshot stream?)");
    }
    if (!status) return std::unexpected(std::move(status.error()));
    SearchResult<Waiting> waiting = check_values(trials, stop);
    if (!waiting) return std::unexpected(std::move(waiting.error()));

    Sweep sweep{trials.grid,
                trials.names(),
                trials.keys(),
                std::move(settings),
                {},
                {},
                trials.members.front().market.bars().size(),
                *waiting};
    // All at once it would keep an interruption waiting, so this is a loop of one thread.
    sweep.judgements.reserve(trials.grid.size());
    const auto make_room = [&](std::size_t) { sweep.judgements.push_back(judges.room()); };
    parallel_for(trials.grid.size(), stop, make_room, 1);
    const auto judge = [&](const Trials::Pair& pair) {
        return judges.judge(pair, sweep.judgements[pair.point], stop);
    };
    if (SearchStatus judged = trials.each(judge, stop); !judged) {
        return std::unexpected(std::move(judged.error()));
    }

    sweep.rows.resize(trials.grid.size());
    std::iota(sweep.rows.begin(), sweep.rows.end(), 0);
    if (sweep.settings.best_by) status = rank(sweep, std::move(voices), *sweep.settings.best_by);
    if (!status) return std::unexpected(std::move(status.error()));
    return sweep;
}

}  // namespace torvex
