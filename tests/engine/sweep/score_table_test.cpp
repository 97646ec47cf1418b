/*
 * Checks a table of scores, by row and member, and its decomposition into a grand mean, row
 * effects, noise and the disagreement of members about the rows. Cells may hold several values,
 * and the spread within a cell is what tells noise from disagreement. The tests fill tables with
 * numbers whose answer is known, then make them too sparse to be fitted.
 */
#include "sweep/score_table.h"

#include <gtest/gtest.h>

#include "reals.h"

namespace torvex {
namespace {

// One list of values for each cell, row by row.
ScoreTable table_of(std::size_t members, std::vector<std::vector<double>> cells) {
    ScoreTable table(cells.size() / members, members);
    for (std::size_t i = 0; i < cells.size(); ++i) {
        for (const double value : cells[i]) table.push(i / members, i % members, value);
    }
    return table;
}

TEST(ScoreTable, TakesOnlyNumbersOfItsOwnCells) {
    ScoreTable table = table_of(2, {{1, infinity}, {nan, 2, 3}});
    // Row 1 and member 2 lie outside this table of one row and two members, and such values are
    // dropped without an error, as are the infinity and the NaN.
    table.push(1, 0, 1);
    table.push(0, 2, 1);
    EXPECT_EQ(table.populated(), 2u);
    EXPECT_EQ(table.observations(), 3u);
    EXPECT_EQ(table.replicated_cells(), 1u);
    EXPECT_TRUE(table.cell(5, 0).empty());
    // The product of these sizes is 2^80, which wraps to 0 in 64 bits; the table must throw and
    // not allocate nothing.
    EXPECT_THROW(ScoreTable(1ull << 40, 1ull << 40), std::bad_alloc);
    EXPECT_THROW(ScoreTable(1ull << 36, 1), std::bad_alloc);
}

TEST(ScoreTable, FindsMembersThatAgree) {
    std::vector<std::vector<double>> cells;
    for (const double row : {1.0, 2.0, 6.0}) {
        // The two values of a cell lie 1 to either side of its mean, which gives a variance of 2.
        // A member adds the same 10 to its rows, so the shrunk surface has no difference left
        // between members.
        for (const double member : {0.0, 10.0}) cells.push_back({row + member - 1, row + member + 1});
    }
    const Decomposition fitted = *table_of(2, cells).decompose();
    EXPECT_NEAR(*fitted.summary.residual_variance, 2.0, 1e-12);
    EXPECT_EQ(fitted.summary.disagreement, 0.0);
    EXPECT_EQ(fitted.summary.verdict(), "the members agree — pooling is buying variance reduction");
    EXPECT_TRUE(fitted.summary.is_balanced);
    EXPECT_NEAR(fitted.grand_mean, 8.0, 1e-12);
    const Surface shrunk = *fitted.shrunk();
    for (std::size_t row = 0; row < 3; ++row) {
        EXPECT_NEAR(*shrunk.at(row, 0), 8.0 + *fitted.row_effects[row], 1e-12);
        EXPECT_EQ(shrunk.at(row, 0), shrunk.at(row, 1));
    }
}

// Each member has an optimum of its own, and nothing is noise.
TEST(ScoreTable, FindsMembersThatDiffer) {
    const Decomposition fitted =
        *table_of(2, {{5, 5}, {0, 0, 0}, {0, 0, 0, 0, 0, 0}, {5, 5}, {1, 1}, {1}}).decompose();
    EXPECT_EQ(fitted.summary.disagreement, 1.0);
    // This is a harmonic mean over the five cells with more than one value. The sixth has a single
    // value and lowers the support to 5 / 6 instead.
    EXPECT_DOUBLE_EQ(fitted.summary.mean_replicates, 5 / (3 / 2. + 1 / 3. + 1 / 6.));
    EXPECT_DOUBLE_EQ(fitted.summary.support, 5 / 6.);
    EXPECT_EQ(
        fitted.summary.verdict(),
        "the members are separate problems — the pooled winner is a compromise — but the grid barely moves this "
        "metric");
}

TEST(ScoreTable, IsFittedOnlyWhereThereIsEnough) {
    const std::vector<double> one = {1}, empty;
    // The braces mean four copies of {1, 2, 3}, thus two rows by two members: filled, but too few
    // cells.
    EXPECT_FALSE(table_of(2, {4, {1, 2, 3}}).decompose());
    EXPECT_FALSE(
        table_of(2, {one, empty, one, empty, one, empty, one, empty, one, empty, one, empty}).decompose());
    // 6 cells of 2 rows and 5 members leave nothing for an interaction, those of 4 members do.
    EXPECT_FALSE(table_of(5, {one, one, one, one, one, one, empty, empty, empty, empty}).decompose());
    EXPECT_TRUE(table_of(4, {one, one, one, one, one, one, empty, empty}).decompose());

    // With one value in each filled cell, noise can't be told from interaction, so there is
    // nothing to shrink by. The last row is empty and has no effect.
    const Decomposition once = *table_of(2, {{1}, {2}, {3}, {5}, {4}, {4}, empty, empty}).decompose();
    EXPECT_EQ(once.summary.verdict(), "not estimable without replication");
    EXPECT_FALSE(once.shrunk());
    EXPECT_FALSE(once.row_effects[3]);
    EXPECT_FALSE(once.demeaned.at(3, 0));
    EXPECT_TRUE(once.demeaned.at(2, 0));
    EXPECT_GT(once.summary.interaction_variance, 0.0);
}

}  // namespace
}  // namespace torvex
