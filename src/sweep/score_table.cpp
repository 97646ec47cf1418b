/*
 * Stores the scores of each row and member, and reads what a decomposition of such scores says.
 * The cells lie in one vector, row after row, and each keeps all of its observations, so that
 * replication can be counted. `verdict` puts the disagreement between members into words, and
 * `shrunk` uses the same number to decide how far each member may depart from the shared surface.
 */
#include "sweep/score_table.h"

#include <algorithm>
#include <numeric>

#include "base/long_series.h"
#include "base/text.h"
#include "metrics/ratios.h"

namespace torvex {

ScoreTable::ScoreTable(std::size_t rows, std::size_t members) : rows_(rows), members_(members) {
    expect_room({rows, members, sizeof(std::vector<double>)});
    cells_.resize(rows * members);
}

void ScoreTable::push(std::size_t row, std::size_t member, double value) {
    // Whatever is not finite or lies outside the table is dropped without an error, so a failed
    // score only leaves its cell shorter.
    if (row < rows_ && member < members_ && std::isfinite(value)) {
        // With 3 members, row 2 and member 1 are cell 2 * 3 + 1 = 7.
        cells_[row * members_ + member].push_back(value);
    }
}

const std::vector<double>& ScoreTable::cell(std::size_t row, std::size_t member) const {
    // Lives as long as the program, so the reference returned for a cell outside the table stays
    // valid.
    static const std::vector<double> nothing;
    return row < rows_ && member < members_ ? cells_[row * members_ + member] : nothing;
}

MaybeReal ScoreTable::cell_mean(std::size_t row, std::size_t member) const {
    const std::vector<double>& values = cell(row, member);
    return mean_of(std::accumulate(values.begin(), values.end(), 0.0), values.size());
}

std::size_t ScoreTable::populated() const {
    return std::ranges::count_if(cells_, [](const auto& cell) { return !cell.empty(); });
}
std::size_t ScoreTable::observations() const {
    std::size_t observations = 0;
    for (const auto& cell : cells_) observations += cell.size();
    return observations;
}
std::size_t ScoreTable::replicated_cells() const {
    return std::ranges::count_if(cells_, [](const auto& cell) { return cell.size() > 1; });
}

std::string PanelShrinkage::verdict() const {
    // Each bound below belongs to the next reading: exactly 0.5 already means that the members
    // substantially disagree.
    if (!disagreement) return "not estimable without replication";
    const std::string_view reading =
        *disagreement < 0.15   ? "the members agree — pooling is buying variance reduction"
        : *disagreement < 0.5  ? "mostly shared, with member-specific structure on top"
        : *disagreement < 0.85 ? "the members substantially disagree about the optimum"
                               : "the members are separate problems — the pooled winner is a compromise";
    return parameter_matters() ? std::string(reading)
                               : fill("{} — but the grid barely moves this metric", reading);
}

std::vector<MaybeReal> Surface::of_member(std::size_t member) const {
    std::vector<MaybeReal> column;
    for (std::size_t row = 0; row < rows(); ++row) column.push_back(at(row, member));
    return column;
}

std::optional<Surface> Decomposition::shrunk() const {
    // `rank` takes the empty result to mean that members make no choices of their own.
    if (!summary.disagreement) return std::nullopt;
    Surface shrunk(row_effects.size(), member_effects.size());
    for (std::size_t row = 0; row < shrunk.rows(); ++row) {
        for (std::size_t member = 0; member < shrunk.members(); ++member) {
            const MaybeReal interaction = interactions.at(row, member);
            if (!interaction) continue;
            // With a row effect of 0.2, a grand mean of 1, a disagreement of 0.5 and an
            // interaction of -0.4 this is 1.0. At 0 all members share one surface; at 1 each keeps
            // its whole interaction. The member's own effect is left out, which would shift all
            // its rows alike and not change their order.
            shrunk.at(row, member) = *row_effects[row] + grand_mean + *summary.disagreement * *interaction;
        }
    }
    return shrunk;
}

}  // namespace torvex
