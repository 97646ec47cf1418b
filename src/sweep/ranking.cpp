/*
 * Gives each point of a grid one key and finds the best by it. `RankingRequest::read` first checks
 * what the user asked for and makes a `RankBy` of it. `rank` then takes the keys from the scores,
 * or from the demeaned scores where there is a decomposition, and smooths them if asked. Where
 * members choose, each member's column of the shrunk surface goes the same way and ends in a
 * choice of its own. Missing keys are carried along and never win.
 */
#include "sweep/ranking.h"

#include <algorithm>
#include <numeric>

#include "base/text.h"

namespace torvex {
namespace {

std::vector<MaybeReal> keys_of(const Scores& scores, const RankBy& by, const Decomposition* fit) {
    std::vector<MaybeReal> keys(scores.points());
    if (!fit) {
        for (std::size_t point = 0; point < keys.size(); ++point) {
            keys[point] = scores.key(point, by.better(), by.risk_aversion);
        }
        return keys;
    }
    const std::vector<std::optional<DemeanedScore>> demeaned = demeaned_scores(*fit);
    for (std::size_t point = 0; point < keys.size(); ++point) {
        // A point that was ruined or has no demeaned score stays without a key.
        if (demeaned[point] && !scores.is_ruined(point)) keys[point] = demeaned[point]->mean;
    }
    return keys;
}

std::vector<MaybeReal> values_of(std::span<const SmoothedKey> smoothed) {
    std::vector<MaybeReal> values;
    for (const SmoothedKey& key : smoothed) values.push_back(key.value);
    return values;
}

// A member never chooses a point that ruined it.
std::vector<MaybeReal> keys_of_member(const Scores& scores, const Surface& surface, std::size_t member) {
    std::vector<MaybeReal> keys = surface.of_member(member);
    for (std::size_t point = 0; point < keys.size(); ++point) {
        // Taken out before any smoothing, so that `smoothed` gets the ruined point as a missing
        // one.
        if (scores.is_ruined(point, member)) keys[point] = std::nullopt;
    }
    return keys;
}

}  // namespace

// Trades are looked up before bars; a metric in neither list gives null.
const char* needed_losses(Metric metric) {
    static constexpr Metric of_trades[] = {"trades.profit_factor", "trades.payoff_ratio",
                                           "trades.kelly_fraction", "trades.average_loss",
                                           "trades.largest_loss"};
    static constexpr Metric of_bars[] = {"risk_adjusted.sortino",
                                         "risk_adjusted.calmar",
                                         "risk_adjusted.omega",
                                         "risk_adjusted.ulcer_performance_index",
                                         "drawdown.avg",
                                         "drawdown.avg_pct",
                                         "drawdown.avg_duration_bars",
                                         "drawdown.recovery_factor"};
    if (std::ranges::count(of_trades, metric)) return "a trade that lost";
    return std::ranges::count(of_bars, metric) ? "bars that lost" : nullptr;
}

Result<std::optional<RankBy>> RankingRequest::read(const Grid& grid) const {
    // The negation refuses NaN along with negative numbers.
    if (!(risk_aversion >= 0.0)) return refuse(fill("--risk-aversion must be >= 0 (got {})", risk_aversion));
    if (!best_by) {
        // Asking for no ranking is valid and gives an empty value, not an error; only smoothing
        // without a key is refused.
        if (!smoothing) return std::nullopt;
        return refuse("--smooth needs --best-by: there is no ranking key to average over the neighbourhood");
    }
    if (Status status = smoothing ? smoothing->check(grid) : Status(); !status) {
        return std::unexpected(std::move(status.error()));
    }
    const Result<Metric> metric = find_metric(*best_by);
    if (!metric) return std::unexpected(metric.error());
    // A direction is needed because `best_of` and `best_first` treat whatever is not `lower` as
    // higher is better, and would rank such a metric without complaint.
    if (metric->row().better != Better::neither) return RankBy{*metric, risk_aversion, smoothing, shrink};
    return refuse(
        fill("--best-by `{}` has no built-in direction; pass one whose direction is known (e.g. sharpe, "
             "sortino, cagr_pct, max_pct, ulcer_index, annualized_volatility_pct)",
             *best_by));
}

Result<Ranking> rank(const Grid& grid, const Scores& scores, const RankBy& by, const Decomposition* fit) {
    Ranking ranking{keys_of(scores, by, fit), {}, {}};
    if (by.smoothing) {
        auto smooth = smoothed(grid, ranking.keys, *by.smoothing);
        if (!smooth) return std::unexpected(std::move(smooth.error()));
        ranking.smoothed = std::move(*smooth);
        // From here on the smoothed values are the keys, so the best point is the best of its
        // neighbourhood, not the best by itself.
        ranking.keys = values_of(ranking.smoothed);
    }
    // Empty without a decomposition, without `shrink`, or when the disagreement could not be
    // estimated. The choices then stay empty, and the ranking rests on the shared keys alone.
    const std::optional<Surface> surface = fit && by.shrink ? fit->shrunk() : std::nullopt;
    if (!surface) return ranking;
    for (std::size_t member = 0; member < surface->members(); ++member) {
        std::vector<MaybeReal> keys = keys_of_member(scores, *surface, member);
        if (by.smoothing) {
            const auto smooth = smoothed(grid, keys, *by.smoothing);
            if (!smooth) return std::unexpected(smooth.error());
            keys = values_of(*smooth);
        }
        // Pushed for each member, even if it has no key at all, so that the position in `choices`
        // is the member's number.
        ranking.choices.push_back(best_of(keys, by.better()));
    }
    return ranking;
}

std::optional<std::size_t> best_of(std::span<const MaybeReal> keys, Better better) {
    std::optional<std::size_t> best;
    for (std::size_t point = 0; point < keys.size(); ++point) {
        if (!keys[point]) continue;
        const bool is_worse =
            best && (better == Better::lower ? *keys[point] > *keys[*best] : *keys[point] < *keys[*best]);
        // Replacing on a tie makes the last of equals win: for 3, 5, 5 with higher better this is
        // point 2. `best_first` would put point 1 in front, so the two are not interchangeable
        // when keys tie.
        if (!is_worse) best = point;
    }
    return best;
}

std::vector<std::size_t> best_first(std::span<const MaybeReal> keys, Better better) {
    std::vector<std::size_t> points(keys.size());
    std::iota(points.begin(), points.end(), 0);
    std::ranges::stable_sort(points, [&](std::size_t left, std::size_t right) {
        // A key goes before a missing one, and two missing ones count as equal. The sort needs
        // this to have a consistent order, and being stable it then leaves them as they were.
        if (!keys[left] || !keys[right]) return keys[left].has_value() && !keys[right];
        return better == Better::lower ? *keys[left] < *keys[right] : *keys[left] > *keys[right];
    });
    return points;
}

}  // namespace torvex
