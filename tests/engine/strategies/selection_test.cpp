#include "strategies/selection.h"

#include "rules.h"

namespace torvex {
namespace {

// The places that are chosen: "01|2" is the first two long and the third short.
std::string chosen(const Selection& selection, std::vector<double> scores) {
    auto [longs, shorts] = selection.select(scores);
    std::ranges::sort(longs);
    std::ranges::sort(shorts);
    std::string text;
    for (const std::size_t place : longs) text += std::to_string(place);
    text += "|";
    for (const std::size_t place : shorts) text += std::to_string(place);
    return text;
}

TEST(Selection, ChoosesByTheScores) {
    const Selection all = Selection::everything();
    const auto top_bottom = [&](std::uint64_t longs, std::uint64_t shorts) {
        return Selection::top_bottom(longs, shorts, all);
    };
    const auto quantile = [&](double longs, double shorts) { return Selection::quantile(longs, shorts, all); };
    const Selection strong = Selection::threshold(0.5, -0.5, all);
    const std::vector<double> many(25, 1.0);
    const struct {
        Selection selection;
        std::vector<double> scores;
        const char* places;
    } cases[] = {
        {Selection::nothing(), {3, 2}, "|"},
        {all, {3, nan, 1}, "012|012"},
        {top_bottom(2, 2), {}, "|"},
        {top_bottom(2, 2), {3, 2, 1}, "01|12"},
        {top_bottom(1, 1), {1, 1, 0.5}, "0|2"},
        {top_bottom(0, 1), {-1, -1}, "|0"},
        {top_bottom(9, 9), {1, nan}, "01|01"},
        {top_bottom(2, 2), {nan, 1, -1}, "12|12"},
        {top_bottom(2, 2), {nan, nan, nan}, "01|01"},
        {strong, {0.5, -0.5, 0, nan}, "0|1"},
        {Selection::threshold(0, 0, all), {0, 1, -1}, "01|02"},
        {quantile(0.5, 0.5), {1, 2, 3, 4, 5}, "234|012"},
        {quantile(0, 2), {1, 2, 3}, "|012"},
        {quantile(nan, -1), {1, 2, 3}, "|"},
        {quantile(0.28, 0), many, "01234567|"},
        {Selection::top_bottom(2, 2, strong), {0.9, 0.7, 0.6, 0.1, -0.6, -0.9}, "01|45"},
        {Selection::quantile(0.5, 1, strong), {0.9, 0.7, 0.6, 0.1, -0.6, -0.9}, "01|45"},
    };
    for (const auto& [selection, scores, places] : cases) {
        EXPECT_EQ(chosen(selection, scores), places) << save(scores).write();
    }
}

TEST(Selection, IsNestedSoDeepAndNoDeeper) {
    Selection selection = Selection::everything();
    EXPECT_THROW(for (int i = 0; i < 1000; ++i) selection = Selection::top_bottom(1, 1, selection), Stopped);
    EXPECT_EQ(chosen(selection, {1, 2}), "1|0");
}

}  // namespace
}  // namespace torvex
