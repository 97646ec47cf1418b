/*
 * Checks how the text of a range becomes a list of values, how such lists become the axes of a
 * subgrid, and how a grid strings subgrids together. A point is worked out from its index when it
 * is asked for. Bad axes are refused when a subgrid is made, whereas a grid too large to hold is
 * refused only when room for it is demanded.
 */
#include "sweep/grid.h"

#include <gtest/gtest.h>

#include "sweep/range.h"

namespace torvex {
namespace {

std::string values_of(std::string_view range) {
    const Result<Json::List> values = range_values(range);
    return values ? Json(*values).write() : values.error().text();
}

TEST(Range, GivesItsValues) {
    // Whole-number ends give whole numbers, and one real end makes the values real. The end itself
    // appears only where a step lands on it: 19 + 3 is past 20. The range over the full 64 bits
    // must stop before its next step would overflow.
    const std::pair<const char*, const char*> cases[] = {
        {"10..20:3", "[10,13,16,19]"},
        {" -3 .. -1 ", "[-3,-2,-1]"},
        {"-9223372036854775808..9223372036854775807:9223372036854775807",
         "[-9223372036854775808,-1,9223372036854775806]"},
        {"1.0..3:0.5", "[1.0,1.5,2.0,2.5,3.0]"},
        {"1..2.5", "[1.0,2.0]"},
        // The last value is admitted though rounding leaves it above the end.
        {"0.0..0.3:0.1", "[0.0,0.1,0.2,0.30000000000000004]"},
        // A step too small to move the value ends the range.
        {"1e16..10000000000000002:0.5", "[1e16]"},
    };
    for (const auto& [text, values] : cases) EXPECT_EQ(values_of(text), values) << text;
    // Text that is no range, or an empty or unusable one, gives no values but isn't an error. A
    // whole-number range with a fractional step is among these.
    for (const char* text :
         {"5..1", "1..3:0", "1..3:0.5", "1..5:", "..5", "a..b", "1..2..3", "inf..5", "1-5"}) {
        EXPECT_EQ(values_of(text), "[]") << text;
    }
    EXPECT_EQ(range_values("1..1000000")->size(), 1'000'000u);
    EXPECT_EQ(
        values_of("0..1000000"),
        "`0..1000000` expands to 1000001 grid points, over the 1000000 an axis may hold. Widen the step or "
        "narrow the range.");
}

TEST(Grid, CountsItsPointsWithoutHoldingThem) {
    const Subgrid first = *Subgrid::of({{"SLOW", "20..30:5"}, {"FAST", Json::List{"x", 5}}, {"MODE", "a"}});
    const Subgrid second = *Subgrid::of({{"SLOW", 7}, {"MODE", "b"}, {"SAME", 1}});
    const Grid grid({first, second});
    // The first subgrid has 3 * 2 * 1 points and the second has one. Index 4 is 1 * 3 + 1, hence
    // the second FAST and the second SLOW, and index 6 is the first one behind those six.
    EXPECT_EQ(grid.size(), 7u);
    EXPECT_EQ(grid.columns(), (std::vector<std::string>{"FAST", "MODE", "SAME", "SLOW"}));
    // The last axis by name turns fastest.
    EXPECT_EQ(Json(grid.params(4)).write(), R"({"FAST":5,"MODE":"a","SLOW":25})");
    EXPECT_EQ(Json(grid.point(6).params()).write(), R"({"MODE":"b","SAME":1,"SLOW":7})");
}

TEST(Axis, HasDistancesBetweenNumbersAlone) {
    EXPECT_TRUE((Axis{"SLOW", {20, 30.5}}.is_numeric()));
    EXPECT_FALSE((Axis{"SYMBOL", {"NaN", "inf"}}.is_numeric())) << "these are names";
}

TEST(Grid, RefusesWhatNoMachineHolds) {
    Params axes;
    // Four axes of 100000 values make 10^20 points, more than 64 bits can count, so the product
    // must not wrap round.
    for (const char* name : {"A", "B", "C", "D"}) axes.emplace(name, "1..100000");
    const Grid grid({*Subgrid::of(axes)});
    EXPECT_TRUE(
        grid.expect_room(1).error().text().starts_with("the grid has over 18446744073709551615 points"));
}

TEST(Grid, RefusesAxesThatMakeNoSense) {
    const auto refusal = [](Json value) { return Subgrid::of({{"A", std::move(value)}}).error().text(); };
    EXPECT_EQ(refusal(Json::List{}), "--params axis `A` has an empty list");
    EXPECT_EQ(refusal(Json::List{1, 2, 1}),
              "--params axis `A` repeats the value `1` — grid values must be distinct");
    EXPECT_EQ(
        refusal(Json::List{1, 1.0}),
        "--params axis `A` repeats one value under two spellings, `1` and `1.0` — grid values must be distinct");
    EXPECT_TRUE(refusal("0..1000000").starts_with("--grid axis `A`: `0..1000000` expands to 1000001"));
    // Values of different types are distinct even if they are written alike, and so are the two
    // zeros.
    EXPECT_TRUE(Subgrid::of({{"A", Json::List{1, "1", true, 0.0, -0.0}}}));
    // A list counts as an axis even with one value, while "1-3" is plain text.
    EXPECT_EQ(expect_no_axes({{"A", "1..3"}, {"B", Json::List{1}}, {"C", 5}, {"D", "1-3"}}).error().text(),
              "--params only accepts scalar values; move axis-shaped values to `--grid`: A, B");
}

}  // namespace
}  // namespace torvex
