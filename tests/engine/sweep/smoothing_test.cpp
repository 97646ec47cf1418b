/*
 * Checks the averaging of ranking keys over neighbouring grid points and the counting of plateaus,
 * the connected regions near the best key. Kernels and axis scales are read from text, the scales
 * place the values of an axis at distances, and the kernel turns distances into weights. A point
 * gets a value and a support, the share of the full kernel weight that its neighbours with a key
 * supply. Categorical axes are never averaged over, and they also divide plateaus.
 */
#include "sweep/smoothing.h"

#include <gtest/gtest.h>

#include "reals.h"
#include "sweep/plateau.h"

namespace torvex {
namespace {

constexpr MaybeReal none;

Grid grid_of(Params axes) { return Grid({*Subgrid::of(axes)}); }
Smoothing by(std::string_view kernel, double min_support = 0.0, AxisScales scales = {}) {
    return {*Kernel::parse(kernel), scales, min_support};
}
std::vector<MaybeReal> supports(const Grid& grid, const Smoothing& smoothing) {
    std::vector<MaybeReal> supports;
    // With equal keys everywhere the support depends on the grid and the kernel alone.
    const std::vector<MaybeReal> keys(grid.size(), 1.0);
    const std::vector<SmoothedKey> smooth = *smoothed(grid, keys, smoothing);
    for (const SmoothedKey& key : smooth) supports.push_back(key.support);
    return supports;
}

TEST(Smoothing, AveragesOverTheNeighboursWithAKey) {
    const Grid grid = grid_of({{"A", "1..5"}});
    const std::vector<MaybeReal> keys = {1.0, 2.0, none, 8.0, 4.0};
    const std::vector<SmoothedKey> smooth = *smoothed(grid, keys, by("box"));
    // The box reaches one step, so the full window has 3 points. The first point has two of them,
    // (1 + 2) / 2, and the fourth averages 8 and 4. The third stays without a value though both
    // its neighbours have one.
    const MaybeReal values[] = {1.5, 1.5, none, 6.0, 6.0};
    const double supports[] = {2, 2, 2, 2, 2};
    for (std::size_t i = 0; i < keys.size(); ++i) {
        EXPECT_EQ(smooth[i].value, values[i]) << i;
        EXPECT_DOUBLE_EQ(*smooth[i].support, supports[i] / 3) << i;
    }
}

// Axis by axis is the same as over all neighbours at once.
TEST(Smoothing, TakesTheProductOfTheAxes) {
    // The last axis turns fastest: i / 8 is the place in A, i / 4 % 2 that in B and i % 4 that in
    // C. The values of A are out of order, so neighbours must be found by value and not by place.
    const Grid grid = grid_of({{"A", Json::List{30, 10, 20}}, {"B", Json::List{"x", "y"}}, {"C", "1..4"}});
    std::vector<MaybeReal> keys;
    for (std::size_t i = 0; i < grid.size(); ++i) keys.push_back(i % 5 ? MaybeReal(std::sin(i)) : none);
    const std::vector<SmoothedKey> smooth = *smoothed(grid, keys, by("triangle:1"));
    const int rank[] = {2, 0, 1};  // of the values of A
    for (std::size_t i = 0; i < keys.size(); ++i) {
        double sum = 0, weight = 0;
        for (std::size_t j = 0; j < keys.size(); ++j) {
            const auto distance = [](std::size_t left, std::size_t right) {
                return std::fabs(static_cast<double>(left) - static_cast<double>(right));
            };
            const double a = distance(rank[i / 8], rank[j / 8]), c = distance(i % 4, j % 4);
            if (a > 1 || c > 1 || i / 4 % 2 != j / 4 % 2 || !keys[j]) continue;
            // One step away counts half, so a diagonal neighbour counts a quarter.
            const double share = (1 - a / 2) * (1 - c / 2);
            sum += share * *keys[j];
            weight += share;
        }
        // The full weight of an axis is 1/2 + 1 + 1/2 = 2, and two axes give 4. B has names for
        // values and adds nothing.
        EXPECT_DOUBLE_EQ(*smooth[i].support, weight / 4) << i;
        EXPECT_EQ(smooth[i].value.has_value(), keys[i].has_value());
        // A point without a key passes here by itself; the line above has checked it.
        EXPECT_NEAR(smooth[i].value.value_or(sum / weight), sum / weight, 1e-15) << i;
    }
}

TEST(Smoothing, MeasuresEachAxisByItsOwnSpacing) {
    const auto support = [](Json::List values, AxisScales scales = {}) {
        // Times the 3 of the full box, the support is the number of points within reach of the
        // first value listed.
        return *supports(grid_of({{"A", std::move(values)}}), by("box", 0.0, scales))[0] * 3;
    };
    EXPECT_DOUBLE_EQ(support({1, 2, 4, 5}), 2);      // by a median gap of 1
    EXPECT_DOUBLE_EQ(support({2, 1, 4, 8, 16}), 3);  // regular in logarithms
    // The median gap is 1, so 99 to the next value is out of reach. Counted by index it is one
    // step.
    EXPECT_DOUBLE_EQ(support({1, 100, 101, 102}), 1);
    EXPECT_DOUBLE_EQ(support({1, 100, 101, 102}, *AxisScales::parse("A:index")), 2);
    const Grid grid = grid_of({{"A", Json::List{0, 1, 2}}});
    EXPECT_TRUE(
        by("box", 0, *AxisScales::parse("log"))
            .check(grid)
            .error()
            .text()
            .starts_with("--smooth-scale pins axis `A` to `log`, but it contains a non-positive value"));
}

TEST(Smoothing, IsQuickHoweverWideItsKernel) {
    const Grid grid = grid_of({{"A", "1..5"}});
    // Visiting that many steps would not end, and twice the largest radius overflows 64 bits. Five
    // points weigh almost nothing against such kernels.
    for (const char* kernel :
         {"box:18446744073709551615", "triangle:18446744073709551615", "gaussian:1e15", "gaussian:1e300"}) {
        EXPECT_NEAR(*supports(grid, by(kernel))[2], 0.0, 1e-14) << kernel;
    }
    // The area under the curve stands for a sum that it equals to the last digits.
    EXPECT_NEAR(Kernel::parse("gaussian:333333")->full_weight() / 333333,
                Kernel::parse("gaussian:333334")->full_weight() / 333334, 1e-11);
    // This is 1 + 2 * (0.6065 + 0.1353 + 0.0111): the curve is cut off at three bandwidths.
    // Without the cut it would be 2.5066.
    EXPECT_NEAR(Kernel::parse("gaussian")->full_weight(), 2.5059, 1e-4);
}

TEST(Smoothing, DropsPointsWithTooFewNeighbours) {
    // The two subgrids share no axis, so the lone point of the second is no neighbour of the
    // others.
    const Grid grid({*Subgrid::of({{"A", "1..3"}}), *Subgrid::of({{"B", Json::List{"x"}}})});
    const std::vector<MaybeReal> keys(4, 1.0);
    const auto values = [&](double min_support) {
        std::vector<MaybeReal> values;
        const std::vector<SmoothedKey> smooth = *smoothed(grid, keys, by("box", min_support));
        for (const SmoothedKey& key : smooth) values.push_back(key.value);
        return values;
    };
    EXPECT_EQ(values(0.0), (std::vector<MaybeReal>{1.0, 1.0, 1.0, 1.0}));
    // Only the middle of A has its whole window; the ends have two thirds of it.
    EXPECT_EQ(values(1.0), (std::vector<MaybeReal>{none, 1.0, none, none}));
    // A radius of 2 needs 5 points and the axis has 3, so the best support is 3 / 5.
    const std::string refusal = smoothed(grid, keys, by("box:2", 0.9)).error().text();
    EXPECT_TRUE(
        refusal.starts_with("--smooth-min-support 0.9 discarded every grid point (best realized support was "
                            "0.600). Lower it"))
        << refusal;
    EXPECT_TRUE(smoothed(grid, std::vector<MaybeReal>(4), by("box:2", 0.9)));  // there was nothing to discard
}

TEST(Smoothing, ReadsWhatUsersWrite) {
    const auto refusal = [](std::string_view kernel) { return Kernel::parse(kernel).error().text(); };
    EXPECT_EQ(Kernel::parse(" box : +2 ")->width, 2.0);
    // A colon promises a number, so nothing behind it is an error and doesn't mean the default
    // width. Names of kernels must match in case.
    EXPECT_EQ(refusal("box:"), "`box` takes a whole-number radius in grid steps, got ``");
    EXPECT_EQ(refusal("gaussian:x"), "`gaussian` takes a bandwidth in grid steps, got `x`");
    EXPECT_EQ(refusal("gaussian:inf"), "`gaussian` bandwidth must be > 0 (got inf)");
    EXPECT_TRUE(refusal("Box:1").starts_with("unknown smoothing kernel `Box`"));

    // Saying the same scale twice is allowed, but two different ones for the grid conflict. The
    // last colon divides name from scale, which lets a name such as "a:b" contain one. An axis
    // that isn't named takes the scale of the grid.
    const AxisScales scales = *AxisScales::parse("log, fast:index, a:b:linear, log");
    EXPECT_EQ(scales.of("slow"), AxisScale::log);
    EXPECT_EQ(scales.of("fast"), AxisScale::index);
    EXPECT_EQ(scales.of("a:b"), AxisScale::linear);
    const std::pair<const char*, const char*> refused[] = {
        {":log", "`:log` names no axis"},
        {"log,linear", "conflicting grid-wide scales in `log,linear`"},
        {"fast:cubic", "unknown smoothing scale `cubic`"},
        {" , ", "` , ` sets no scale"},
    };
    for (const auto& [text, start] : refused) {
        EXPECT_TRUE(AxisScales::parse(text).error().text().starts_with(start)) << text;
    }
}

TEST(Smoothing, RefusesAGridThatItCannotSmooth) {
    const auto refusal = [](Params axes, AxisScales scales = {}) {
        return by("box", 0, scales).check(grid_of(std::move(axes))).error().text();
    };
    // Names are matched by case, so "b" is unknown where the axis is "B".
    EXPECT_EQ(refusal({{"A", "1..3"}, {"B", Json::List{"x"}}}, *AxisScales::parse("b:log,a:log,B:log")),
              "--smooth-scale pins names that match no swept axis: a, b — swept axes are: A, B");
    // One text among the values makes an axis categorical, and a single value gives no distance;
    // with no other axes there is nothing to smooth.
    EXPECT_TRUE(refusal({{"A", Json::List{5}}, {"B", Json::List{"x", 1}}})
                    .contains("the only axes are: A, B — each is categorical or pinned to one value"));
}

// --- plateaus ---------------------------------------------------------------------------------------------

std::size_t plateau(const Grid& grid, std::vector<MaybeReal> values, Better better = Better::higher,
                    const AxisScales& scales = {}) {
    std::vector<SmoothedKey> keys;
    for (const MaybeReal value : values) keys.push_back({value, 1.0});
    return plateau_size(grid, keys, better, scales);
}

TEST(Plateau, CountsTheLargestRegionNearTheBest) {
    const Grid square = grid_of({{"A", "1..3"}, {"B", "1..3"}});
    // The limit lies 5 % of the best key below it, and 0.95 is still inside. The region runs down
    // the first column and along the last row.
    EXPECT_EQ(plateau(square, {1.0, 0.0, 0.0, 0.96, 0.0, 0.0, 1.0, 0.95, 1.0}), 5u);
    EXPECT_EQ(plateau(square, {1.0, 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 1.0}), 1u);  // corners don't touch
    EXPECT_EQ(plateau(square, std::vector<MaybeReal>(9)), 0u);
    EXPECT_EQ(plateau(square, {1.0, 1.04, 1.06, none, none, none, none, none, none}, Better::lower), 2u);
    // The 5 % are of the size of the key, so with -0.2 as the best the limit is -0.21, not -0.19.
    EXPECT_EQ(plateau(square, {-0.2, -0.21, -0.22, none, none, none, none, none, none}), 2u);

    const Grid unordered = grid_of({{"A", Json::List{10, 30, 20}}});
    // By number, 20 lies between 10 and 30 and its low key parts them. By index the two stand side
    // by side.
    EXPECT_EQ(plateau(unordered, {1.0, 1.0, 0.0}), 1u);
    EXPECT_EQ(plateau(unordered, {1.0, 1.0, 0.0}, Better::higher, *AxisScales::parse("index")), 2u);
    const Grid split = grid_of({{"A", Json::List{"x", "y"}}, {"B", "1..3"}});
    // The six points are equally good, but x and y are not neighbours, which leaves two regions of
    // 3.
    EXPECT_EQ(plateau(split, std::vector<MaybeReal>(6, 1.0)), 3u);
}

}  // namespace
}  // namespace torvex
