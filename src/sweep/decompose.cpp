// Fits the effects of a score table, in turns: those of the rows to what the members' leave over, and the other
// way round, until nothing moves any more.
#include <algorithm>

#include "metrics/returns.h"
#include "sweep/score_table.h"

namespace torvex {
namespace {

struct Cell {
    std::size_t row, member;
    double mean, count;
    const std::vector<double>* values;
};

std::vector<Cell> cells_of(const ScoreTable& table) {
    std::vector<Cell> cells;
    for (std::size_t row = 0; row < table.rows(); ++row) {
        for (std::size_t member = 0; member < table.members(); ++member) {
            const std::vector<double>& values = table.cell(row, member);
            if (values.empty()) continue;
            cells.push_back(
                {row, member, *table.cell_mean(row, member), static_cast<double>(values.size()), &values});
        }
    }
    return cells;
}

// The effects of the rows, or of the members.
class Effects {
public:
    Effects(std::size_t count, std::span<const Cell> cells, std::size_t Cell::*index)
        : index_(index), of_(count), cells_(count) {
        for (const Cell& cell : cells) ++cells_[cell.*index_];
        live_ = std::ranges::count_if(cells_, [](std::size_t cells) { return cells > 0; });
    }

    std::size_t live() const { return live_; }
    double of(const Cell& cell) const { return of_[cell.*index_]; }

    // Takes each as the mean of what is left over in its cells, and gives the largest change.
    double fit(std::span<const Cell> cells, double grand_mean, const Effects& others) {
        std::vector<double> sums(of_.size());
        for (const Cell& cell : cells) sums[cell.*index_] += cell.mean - grand_mean - others.of(cell);
        double change = 0.0;
        for (std::size_t i = 0; i < of_.size(); ++i) {
            if (cells_[i] == 0) continue;
            const double effect = sums[i] / static_cast<double>(cells_[i]);
            change = std::max(change, std::fabs(effect - of_[i]));
            of_[i] = effect;
        }
        return change;
    }

    double mean() const { return Returns(live_values(), {}).mean(); }
    double variance() const { return Returns(live_values(), {}).variance(); }
    void lower_by(double mean) {
        for (std::size_t i = 0; i < of_.size(); ++i) {
            if (cells_[i] > 0) of_[i] -= mean;
        }
    }

    std::vector<MaybeReal> values() const {
        std::vector<MaybeReal> values(of_.size());
        for (std::size_t i = 0; i < of_.size(); ++i) {
            if (cells_[i] > 0) values[i] = of_[i];
        }
        return values;
    }

private:
    std::vector<double> live_values() const {
        std::vector<double> live;
        for (std::size_t i = 0; i < of_.size(); ++i) {
            if (cells_[i] > 0) live.push_back(of_[i]);
        }
        return live;
    }

    std::size_t Cell::*index_;
    std::vector<double> of_;
    std::vector<std::size_t> cells_;  // with a value, for each
    std::size_t live_;
};

// How much the values of one cell differ, over all cells that have several.
struct Noise {
    explicit Noise(std::span<const Cell> cells) {
        double shares = 0.0;
        for (const Cell& cell : cells) {
            if (cell.count < 2.0) continue;
            for (const double value : *cell.values) squares += (value - cell.mean) * (value - cell.mean);
            freedom += cell.count - 1.0;
            shares += 1.0 / cell.count;
            ++replicated;
        }
        if (replicated > 0.0) mean_replicates = replicated / shares;
    }
    double squares = 0.0, freedom = 0.0, replicated = 0.0, mean_replicates = 1.0;
};

}  // namespace

std::optional<Decomposition> ScoreTable::decompose() const {
    const std::vector<Cell> cells = cells_of(*this);
    Effects of_rows(rows_, cells, &Cell::row), of_members(members_, cells, &Cell::member);
    const std::size_t rows = of_rows.live(), members = of_members.live();
    if (cells.size() < 6 || rows < 2 || members < 2 || cells.size() + 1 <= rows + members) return std::nullopt;
    const auto freedom = static_cast<double>(cells.size() + 1 - rows - members);

    double grand_mean = 0.0;
    for (const Cell& cell : cells) grand_mean += cell.mean;
    grand_mean /= static_cast<double>(cells.size());
    for (int sweep = 0; sweep < 64; ++sweep) {
        const double change = of_rows.fit(cells, grand_mean, of_members),
                     other_change = of_members.fit(cells, grand_mean, of_rows);
        const double row_mean = of_rows.mean(), member_mean = of_members.mean();
        of_rows.lower_by(row_mean);
        of_members.lower_by(member_mean);
        grand_mean += row_mean + member_mean;
        if (std::max(change, other_change) < 1e-12) break;
    }

    Decomposition fitted{
        {}, grand_mean, of_rows.values(), of_members.values(), {rows_, members_}, {rows_, members_}};
    double squares = 0.0;
    for (const Cell& cell : cells) {
        const double interaction = cell.mean - grand_mean - of_rows.of(cell) - of_members.of(cell);
        squares += cell.count * interaction * interaction;
        fitted.interactions.at(cell.row, cell.member) = interaction;
        fitted.demeaned.at(cell.row, cell.member) = cell.mean - of_members.of(cell);
    }

    const Noise noise(cells);
    PanelShrinkage& summary = fitted.summary;
    summary.support = noise.replicated / static_cast<double>(cells.size());
    summary.cells = cells.size();
    summary.live_rows = rows;
    summary.live_members = members;
    summary.row_variance = of_rows.variance();
    summary.member_variance = of_members.variance();
    summary.mean_replicates = noise.mean_replicates;
    summary.is_balanced = cells.size() == rows * members;
    summary.interaction_variance = squares / freedom;
    if (noise.freedom == 0.0) return fitted;  // disagreement and noise are one and the same here

    const double residual = noise.squares / noise.freedom;
    const double disagreement = std::max((squares / freedom - residual) / noise.mean_replicates, 0.0);
    const double spread = residual / noise.mean_replicates + disagreement;
    summary.interaction_variance = disagreement;
    summary.residual_variance = residual;
    summary.disagreement = spread > 0.0 ? std::min(disagreement / spread, 1.0) : 0.0;
    return fitted;
}

}  // namespace torvex
