// The windows that indicators are built on.
#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>

#include "indicators/windows/window_covariance.h"
#include "indicators/windows/window_extreme.h"
#include "indicators/windows/window_quantile.h"
#include "indicators/windows/window_stats.h"
#include "indicators/windows/window_sum.h"
#include "reals.h"

namespace torvex {
namespace {

// The value of the last update.
template <class Window>
auto fed(Window& window, std::initializer_list<double> samples) {
    decltype(window.update(0.0)) last{};
    for (const double sample : samples) last = window.update(sample);
    return last;
}

// What a window says to a saved state; empty when it takes it.
template <class Window>
std::string answer(Window window, const char* saved) {
    const Status status = window.load(*parse_json(saved));
    return status ? "" : status.error().text();
}

TEST(Ring, KeepsGapsAndOrderThroughASavedState) {
    Ring<std::optional<double>> ring(2);
    for (const std::optional<double> value : {std::optional(1.0), {}, std::optional(2.5)}) ring.push(value);
    EXPECT_EQ(ring.oldest(), std::nullopt);
    EXPECT_EQ(ring.save().write(), "[null,2.5]");

    Ring<std::optional<double>> resumed(2);
    ASSERT_TRUE(resumed.load(ring.save()));
    EXPECT_EQ(resumed.oldest(), std::nullopt);
    EXPECT_EQ(resumed.newest(), 2.5);
    EXPECT_EQ(answer(resumed, "[1, 2, 3]"), "window holds 3 samples, more than its capacity of 2");
}

TEST(Ring, ReservesRoomWithoutFillingIt) {
    const auto peak_kilobytes = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const auto before = peak_kilobytes();
    const Ring<std::optional<double>> ring(std::size_t{1} << 26);  // a gigabyte
    EXPECT_EQ(Ring(ring).capacity(), ring.capacity());
    EXPECT_LT(peak_kilobytes() - before, 500'000);
    EXPECT_THROW(Ring<double>(std::size_t(-1)), std::bad_alloc);
}

TEST(WindowSum, SubtractsTheOldestBeforeItAddsTheNewest) {
    WindowSum window(2);
    fed(window, {0.1, 0.2, 0.3});
    EXPECT_EQ(window.save().write(), R"({"period":2,"sum":0.5,"window":[0.2,0.3]})");
}

TEST(WindowStats, ReadsNoFiniteNumberWhileABadSampleIsHeld) {
    for (const double bad : {nan, infinity, -infinity}) {
        WindowStats window(3);
        fed(window, {1.0, 2.0, bad, 4.0, 5.0});
        for (const double reading : {window.mean(), window.variance(), window.mean_abs_dev(),
                                     window.downside_dev(0.0), window.central_moments().m4}) {
            EXPECT_FALSE(std::isfinite(reading)) << bad;
        }
        WindowStats resumed(3);
        ASSERT_TRUE(resumed.load(window.save()));
        EXPECT_EQ(plain(resumed.mean()), plain(window.mean()));
        for (WindowStats* whole : {&window, &resumed}) {
            whole->update(6.0);
            EXPECT_EQ(whole->mean(), 5.0);
            EXPECT_EQ(whole->variance(), 2.0 / 3.0);
        }
    }
}

TEST(WindowStats, ReadsTheSpreads) {
    WindowStats window(3);
    fed(window, {7.0, 1.0, 2.0, 3.0});
    EXPECT_EQ(window.mean_abs_dev(), 2.0 / 3.0);
    EXPECT_EQ(window.downside_dev(2.0), std::sqrt(1.0 / 3.0));
    EXPECT_EQ(window.downside_dev(0.0), 0.0);
}

// Whatever lies in the window, and wherever it stands in it.
TEST(WindowStats, ReadsTheSpreadOfValuesBesideAnyOther) {
    std::mt19937 random(5);
    for (const std::size_t period : {1u, 2u, 3u, 20u, 50u}) {
        WindowStats window(period);
        std::vector<double> values;
        for (int i = 0; i < 2000; ++i) {
            const double scale = random() % 30 ? 1e-3 : 1e9;
            values.push_back(100.0 + scale * (static_cast<double>(random() % 1000) - 500.0));
            if (!window.update(values.back())) continue;
            const std::span<const double> last = std::span(values).last(period);
            long double mean = 0.0, sum = 0.0;
            for (const double value : last) mean += value;
            mean /= static_cast<long double>(period);
            for (const double value : last) sum += (value - mean) * (value - mean);
            const auto variance = static_cast<double>(sum / static_cast<long double>(period));
            ASSERT_NEAR(window.variance(), variance, 1e-13 * variance) << period << " at " << i;
        }
    }
}

TEST(WindowStats, FindsNoSpreadInEqualValues) {
    WindowStats window(3);
    fed(window, {1e6 / 3.0, 0.1, 0.1, 0.1});
    EXPECT_EQ(window.mean(), 0.1);
    EXPECT_EQ(window.variance(), 0.0);
    EXPECT_EQ(window.mean_abs_dev(), 0.0);
    EXPECT_EQ(window.central_moments().m2, 0.0);
}

TEST(WindowStats, ChecksWhatItLoads) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"period": 3, "window": [1, 2], "sum": 3, "more": 0})", ""},
        {"[3, [1, 2], 3]", ""},
        {R"({"period": 3, "window": [1, 2], "sum": null})", ""},
        {"null", "invalid type: null, expected struct WindowStatsRepr"},
        {"[3, [1, 2]]", "invalid length 2, expected struct WindowStatsRepr with 3 elements"},
        {"[3, [1, 2], 3, 4, 5]", "invalid length 5, expected fewer elements in array"},
        {R"({"period": 3, "sum": 3})", "missing field `window`"},
        {R"({"period": -1, "window": [], "sum": 0})", "invalid value: integer `-1`, expected usize"},
        {R"({"period": 2.5, "window": [], "sum": 0})", "invalid type: floating point `2.5`, expected usize"},
        {R"({"period": 3, "window": 1, "sum": 0})", "invalid type: integer `1`, expected a sequence"},
        {R"({"period": 0, "window": [1], "sum": 0})", "window period must be greater than zero"},
        {R"({"period": 2, "window": [1, 2, 3], "sum": 6})",
         "window holds 3 samples, more than its period of 2"},
        {R"({"period": 5, "window": [1, 2, 3], "sum": 6})",
         "state was saved at period 5 but this run is configured with period 3 — resuming continues the same "
         "strategy, so the document must not have changed"},
    };
    for (const auto& [saved, expected] : cases) EXPECT_EQ(answer(WindowStats(3), saved), expected) << saved;

    // A sum that was lost to a sample long gone is made anew.
    WindowStats window(3);
    ASSERT_TRUE(window.load(*parse_json(R"({"period": 3, "window": [1, 2], "sum": null})")));
    EXPECT_TRUE(window.update(6.0));
    EXPECT_EQ(window.mean(), 3.0);
}

TEST(WindowCovariance, SavesWhereItsBlocksMeet) {
    WindowCovariance window(2);
    for (const double x : {0.1, 0.2, 0.3}) window.update(x, 1.0);
    EXPECT_EQ(window.save().write(),
              R"({"head":1,"period":2,"sum_x":0.5,"sum_y":2.0,"window":[[0.2,1.0],[0.3,1.0]]})");
    EXPECT_EQ(answer(window, R"([2, [[1, 2, 3]], 0, 0])"),
              "invalid length 3, expected fewer elements in array");
}

TEST(WindowQuantile, HoldsExactlyTheValuesOfItsWindow) {
    // Few different values, so that equal ones meet, zeros of both signs among them.
    const double samples[] = {-1.0, -0.0, 0.0, 2.0, nan, infinity};
    std::mt19937 random(3);
    WindowQuantile window(7), resumed(7);
    for (int i = 0; i < 500; ++i) {
        window.update(samples[random() % 6]);
        const Json saved = window.save();
        const auto texts = [&](const char* key) {
            std::multiset<std::string> texts;
            for (const Json& value : *saved[key].list()) texts.insert(value.write());
            return texts;
        };
        ASSERT_EQ(texts("sorted"), texts("window")) << saved.write();
        const Json::List& sorted = *saved["sorted"].list();
        ASSERT_TRUE(std::ranges::is_sorted(sorted, {}, [](const Json& value) {
            return value.real() ? *value.real() : infinity;
        })) << saved.write();
    }
    fed(window, {1.0, 0.0, 2.0, -0.0, 5.0, 4.0, 3.0});
    ASSERT_TRUE(resumed.load(window.save()));
    EXPECT_EQ(resumed.save().write(), window.save().write());
}

TEST(WindowExtreme, KeepsTheNewestOfEqualExtremes) {
    DatedExtreme<Extreme::max> high(3);
    EXPECT_FALSE(fed(high, {1.0, 3.0}));
    EXPECT_EQ(high.update(2.0), MaybeReal(3.0));
    EXPECT_EQ(fed(high, {5.0, 4.0, 4.0}), MaybeReal(5.0));
    EXPECT_EQ(high.save().write(), R"({"count":6,"deque":[[3,5.0],[5,4.0]],"period":3})");
    EXPECT_EQ(high.age(), 2u);
    EXPECT_EQ(high.update(1.0), MaybeReal(4.0));
    EXPECT_EQ(high.age(), 1u);

    DatedExtreme<Extreme::min> low(2);
    EXPECT_EQ(fed(low, {5.0, 5.0}), MaybeReal(5.0));
    EXPECT_EQ(low.age(), 0u);
}

TEST(WindowExtreme, PassesOverNaN) {
    WindowExtreme<Extreme::max> high(3);
    EXPECT_EQ(fed(high, {5.0, nan, 7.0}), MaybeReal(7.0));
    EXPECT_EQ(fed(high, {nan, nan}), MaybeReal(7.0));
    EXPECT_TRUE(std::isnan(*high.update(nan)));
    WindowExtreme<Extreme::max> resumed(3);
    ASSERT_TRUE(resumed.load(high.save()));
    EXPECT_EQ(resumed.update(1.0), MaybeReal(1.0));
}

// Whatever the window holds from before.
TEST(WindowExtreme, TakesSeveralNumbersLikeOneByOne) {
    std::mt19937 random(5);
    for (const std::size_t period : {1u, 2u, 7u}) {
        WindowExtreme<Extreme::min> one_by_one(period), at_once(period);
        for (int run = 0; run < 500; ++run) {
            for (std::size_t i = random() % (2 * period) + (run ? 0 : period); i > 0; --i) {
                const double odd = std::array{nan, infinity, -infinity, 2.0}[random() % 4];
                EXPECT_EQ(plain(*one_by_one.update(odd)), plain(*at_once.update(odd)));
            }
            std::vector<double> samples(random() % 20), found(samples.size());
            for (double& sample : samples) sample = static_cast<double>(random() % 5);
            at_once.update_all(
                samples.size(), [&](std::size_t i) { return samples[i]; }, found.data());
            for (std::size_t i = 0; i < samples.size(); ++i)
                ASSERT_EQ(*one_by_one.update(samples[i]), found[i]);
            ASSERT_EQ(one_by_one.save().write(), at_once.save().write());
        }
    }
}

TEST(WindowExtreme, ChecksWhatItLoads) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"period": 3, "deque": [[4, 2.0], [6, 1.0]], "count": 7})", ""},
        {R"({"period": 3, "deque": [[4, 2.0], [6, 1.0]], "count": 6})",
         "window entry index 6 is not behind the sample count 6"},
        {R"({"period": 3, "deque": [[3, 2.0]], "count": 7})",
         "window entry index 3 fell out of the 3-sample window ending at 7"},
        {R"({"period": 3, "deque": [[6, 2.0], [5, 1.0]], "count": 7})",
         "window entries are not in increasing index order"},
        {R"({"period": 3, "deque": [[6]], "count": 7})", "invalid length 1, expected a tuple of size 2"},
        {R"({"period": 3, "deque": [{"index": 6, "value": 1}], "count": 7})",
         "invalid type: map, expected a tuple of size 2"},
    };
    for (const auto& [saved, expected] : cases) {
        EXPECT_EQ(answer(WindowExtreme<Extreme::max>(3), saved), expected) << saved;
    }
}

}  // namespace
}  // namespace torvex
