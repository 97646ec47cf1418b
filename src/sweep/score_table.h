// One metric of many parameter sets on the members of a panel, and what it says: whether the members want the same
// parameters, and where each of them differs for good reason.
//
//     score(row, member) = grand mean + effect of the row + effect of the member + their interaction + noise
//
// What was measured several times for one pair shows how much is noise.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "runtime/maybe.h"

namespace torvex {

struct Decomposition;

class ScoreTable {
public:
    // Throws bad_alloc for a table that the machine can't hold.
    ScoreTable(std::size_t rows, std::size_t members);

    // Adds what was measured once. No number, or a pair outside the table, changes nothing.
    void push(std::size_t row, std::size_t member, double value);

    std::size_t rows() const { return rows_; }
    std::size_t members() const { return members_; }
    // Empty for a pair outside the table.
    const std::vector<double>& cell(std::size_t row, std::size_t member) const;
    MaybeReal cell_mean(std::size_t row, std::size_t member) const;

    std::size_t populated() const;         // cells with any value
    std::size_t observations() const;      // values in all of them
    std::size_t replicated_cells() const;  // cells with several

    // Nothing where there is too little to tell rows, members and their interaction apart.
    std::optional<Decomposition> decompose() const;

private:
    std::size_t rows_, members_;
    std::vector<std::vector<double>> cells_;  // row by row
};

// What a decomposition comes to.
struct PanelShrinkage {
    // The share of the members' differences that is more than noise: 0 where all want the same, 1 where each is a
    // case of its own. None where nothing was measured twice.
    MaybeReal disagreement;
    MaybeReal residual_variance;  // the noise
    double support = 0.0;         // the share of the cells that were measured several times
    std::uint64_t cells = 0, live_rows = 0, live_members = 0;  // that have any value
    double row_variance = 0.0, member_variance = 0.0, interaction_variance = 0.0;
    double mean_replicates = 1.0;
    bool is_balanced = false;  // every live row has a value for every live member

    bool parameter_matters() const { return row_variance > 0.05 * interaction_variance; }
    std::string verdict() const;
};

// A value for each pair of a row and a member, as far as there is one.
class Surface {
public:
    Surface(std::size_t rows, std::size_t members) : members_(members), values_(rows * members) {}

    std::size_t members() const { return members_; }
    std::size_t rows() const { return members_ ? values_.size() / members_ : 0; }
    MaybeReal& at(std::size_t row, std::size_t member) { return values_[row * members_ + member]; }
    MaybeReal at(std::size_t row, std::size_t member) const { return values_[row * members_ + member]; }
    std::vector<MaybeReal> of_member(std::size_t member) const;

private:
    std::size_t members_;
    std::vector<MaybeReal> values_;
};

struct Decomposition {
    PanelShrinkage summary;
    double grand_mean;
    std::vector<MaybeReal> row_effects, member_effects;
    Surface interactions;
    Surface demeaned;  // the means of the cells, without the members' effects

    // What each member chooses its own row by: the panel's opinion, and as much of its own as is more than noise.
    std::optional<Surface> shrunk() const;
};

}  // namespace torvex
