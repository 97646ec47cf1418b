#include "every_indicator.h"
#include "indicators/linreg.h"
#include "indicators/moments.h"
#include "indicators/pairwise.h"
#include "indicators/percentile.h"
#include "indicators/variance_ratio.h"
#include "runtime/component.h"

namespace torvex {
namespace {

Chain<Atom, double> open() { return field(BarField::open); }

const IndicatorRow statistics[] = {
    {"stddev", [] { return over(StdDev(5), close()); }},
    {"zscore", [] { return over(ZScore(5), close()); }},
    {"skewness", [] { return over(Skewness(7), close()); }},
    {"kurtosis", [] { return over(Kurtosis(7), close()); }},
    {"percentile", [] { return over(Percentile(9, 0.8), close()); }},
    {"percentile_rank", [] { return over(PercentileRank(9), close()); }},
    {"variance_ratio", [] { return over(VarianceRatio(20, 3), close()); }},
    {"linreg", [] { return over(LinReg(6), close()); }},
    {"covariance", [] { return over(Covariance(5), close(), open()); }},
    {"correlation", [] { return over(Correlation(5), close(), open()); }},
    {"beta", [] { return over(Beta(5), close(), over(StdDev(3), open())); }},
};
INSTANTIATE_TEST_SUITE_P(Statistics, EveryIndicator, testing::ValuesIn(statistics), row_name);

using Pairs = std::vector<std::pair<double, double>>;

// The values of a chain whose sources read a bar's open as x and its close as y.
std::vector<MaybeReal> values_over_pairs(Chain<Candle, double> chain, const Pairs& pairs) {
    std::vector<MaybeReal> values;
    for (const auto& [x, y] : pairs) values.push_back(chain->update(Candle{x, 0.0, 0.0, y, 0.0}));
    return values;
}
Chain<Candle, double> x() { return CandleField(BarField::open); }
Chain<Candle, double> y() { return CandleField(BarField::close); }
Chain<Candle, double> fitted(std::size_t line) { return over(Component{line}, over(LinReg(5), x())); }

struct Reference {
    const char* name;
    Chain<Candle, double> chain;
    double expected[4];
};

// Windows of 5 over the eight pairs. The numbers come from pandas 1.5 (rolling std, quantile, rank, cov, corr)
// and from numpy (moments, polyfit, the ratio of the variances of its diffs).
const Pairs eight_pairs{{3.0, 2.0}, {1.0, 7.0}, {4.0, 1.0}, {1.5, 8.0},
                        {5.0, 2.5}, {9.0, 8.5}, {2.0, 1.5}, {6.0, 8.0}};
const Reference references[] = {
    {"stddev",
     over(StdDev(5), x()),
     {1.4966629547095764, 2.870540018881465, 2.6758176320519307, 2.749545416973504}},
    {"zscore",
     over(ZScore(5), x()),
     {1.4031215200402283, 1.7069958850144633, -0.8595503566647261, 0.4728054288446501}},
    {"skewness",
     over(Skewness(5), x()),
     {0.059059961940469016, 0.600424894961745, 0.7309414133308736, 0.28172045088667785}},
    {"kurtosis",
     over(Kurtosis(5), x()),
     {1.5061383928571432, 2.106660618342917, 2.2536203614119406, 1.7592802553120015}},
    {"percentile", over(Percentile(5, 0.8), x()), {4.2, 5.8, 5.8, 6.6}},
    {"median", over(Percentile(5, 0.5), x()), {3.0, 4.0, 4.0, 5.0}},
    {"percentile_rank", over(PercentileRank(5), x()), {1.0, 1.0, 0.4, 0.8}},
    {"variance_ratio",
     over(VarianceRatio(5, 2), x()),
     {0.01092896174863388, 1.6242424242424243, 1.2969696969696969, 1.250177179305457}},
    {"slope", fitted(0), {0.45, 1.7, 0.35, 0.6}},
    {"intercept", fitted(1), {2.0, 0.7, 3.6, 3.5}},
    {"value", fitted(2), {3.8, 7.5, 5.0, 5.9}},
    {"r2", fitted(3), {0.18080357142857137, 0.7014563106796116, 0.034217877094972066, 0.09523809523809525}},
    {"covariance", over(Covariance(5), x(), y()), {-3.59, 0.26, 3.11, 3.61}},
    {"correlation",
     over(Correlation(5), x(), y()),
     {-0.8459455594074389, 0.029637140841404824, 0.3559797350867411, 0.4314602699040739}},
    {"beta",
     over(Beta(5), x(), y()),
     {-0.44651741293532304, 0.027837259100642185, 0.2917448405253286, 0.38984881209503197}},
};

double last_value(std::string_view name, const Pairs& pairs) {
    return *values_over_pairs(std::ranges::find(references, name, &Reference::name)->chain, pairs).back();
}

TEST(Statistics, AgreeWithPandas) {
    for (const Reference& reference : references) {
        const auto values = values_over_pairs(reference.chain, eight_pairs);
        for (std::size_t i = 0; i < 4; ++i) {
            EXPECT_FALSE(values[i]) << reference.name;
            EXPECT_NEAR(values[i + 4].value_or(1e9), reference.expected[i], 1e-13) << reference.name;
        }
    }
}

TEST(Statistics, AreWholeAgainOnceABadSampleHasLeft) {
    Pairs pairs{{infinity, 1.0}, {2.0, -infinity}, {nan, 3.0}, {1.0, nan}};
    pairs.insert(pairs.end(), eight_pairs.begin(), eight_pairs.end());
    for (const Reference& reference : references) {
        const auto values = values_over_pairs(reference.chain, pairs);
        // The bar before the last that the NaN of x can reach.
        EXPECT_TRUE(values[5] && std::isnan(*values[5])) << reference.name;
        for (std::size_t i = 0; i < 4; ++i) {
            EXPECT_NEAR(values[i + 8].value_or(1e9), reference.expected[i], 1e-13) << reference.name;
        }
    }
}

TEST(Statistics, FindNothingInFlatWindows) {
    // The first pair leaves rounding in the running sums.
    const Pairs pairs{{1e6 / 3.0, 1e7 / 3.0}, {0.1, 0.7}, {0.1, 0.7}, {0.1, 0.7}, {0.1, 0.7}, {0.1, 0.7}};
    const std::pair<const char*, double> flat[] = {
        {"stddev", 0.0},          {"zscore", 0.0},         {"skewness", 0.0},
        {"kurtosis", 0.0},        {"median", 0.1},         {"covariance", 0.0},
        {"percentile_rank", 1.0}, {"variance_ratio", 1.0}, {"slope", 0.0},
        {"correlation", 0.0},     {"beta", 0.0},           {"r2", 0.0}};
    for (const auto& [name, expected] : flat) EXPECT_EQ(last_value(name, pairs), expected) << name;
}

TEST(Statistics, DivideByNoVarianceThatIsNoise) {
    const double hair = 1e-8;
    const Pairs pairs{{0.1, 0.7}, {0.1 + hair, 0.7 + hair}, {0.1, 0.7}, {0.1, 0.7}, {0.1 + hair, 0.7 + hair}};
    for (const char* name : {"zscore", "skewness", "kurtosis", "correlation", "beta", "r2"}) {
        EXPECT_EQ(last_value(name, pairs), 0.0) << name;
    }
    EXPECT_EQ(last_value("variance_ratio", pairs), 1.0);
}

TEST(Statistics, AreNotBuiltWithParametersThatMeanNothing) {
    for (const double pct : {-0.1, 1.1, std::nan("")}) EXPECT_THROW(Percentile(5, pct), InvariantFailure);
    EXPECT_THROW(VarianceRatio(4, 3), InvariantFailure);
}

// Of the first full window, the changes over three bars all pass over the infinite level.
TEST(VarianceRatio, IsUnknownWhileAnInfiniteLevelIsHeld) {
    for (const double level : {infinity, -infinity}) {
        EXPECT_EQ(outputs_of(VarianceRatio(5, 3))({1, 2, level, 4, 3, 5, 4}), "- - - - NaN NaN NaN");
    }
}

TEST(LinReg, MeasuresTimeInBarsAndNotInValues) {
    LinReg fit(3);
    fit.push(5.0);
    fit.push(7.0);
    EXPECT_FALSE(fit.push({}));
    const Lines lines = *fit.push(11.0);
    EXPECT_NEAR(lines[0], 2.0, 1e-12);
    EXPECT_NEAR(lines[1], 5.0, 1e-12);
    EXPECT_NEAR(lines[2], 11.0, 1e-12);
    EXPECT_LE(lines[3], 1.0);
}

// What a chain says to the state of another.
std::string answer(Chain<Candle, double> chain, const Chain<Candle, double>& saved) {
    const Status status = chain->load_state(saved->save_state());
    return status ? "" : status.error().text();
}

TEST(Statistics, RefuseTheStateOfOtherParameters) {
    const auto changed = [](const char* field, const char* saved, const char* configured) {
        return fill(
            "field `{}`: state was saved with {} but this run is configured with {} — resuming continues "
            "the same strategy, so the document must not have changed",
            field, saved, configured);
    };
    EXPECT_EQ(answer(over(Percentile(5, 0.5), x()), over(Percentile(5, 1.0), x())),
              changed("pct", "1.0", "0.5"));
    EXPECT_EQ(answer(over(VarianceRatio(5, 2), x()), over(VarianceRatio(9, 2), x())),
              changed("period", "9", "5"));
    EXPECT_EQ(answer(over(VarianceRatio(9, 2), x()), over(VarianceRatio(9, 3), x())), changed("lag", "3", "2"));

    const Status status =
        over(VarianceRatio(4, 2), x())
            ->load_state(*parse_json(R"({"period": 4, "lag": 2, "window": [1, 2, 3, 4, 5]})"));
    ASSERT_FALSE(status);
    EXPECT_EQ(status.error().text(), "field `window`: window holds 5 samples, more than its capacity of 4");
}

}  // namespace
}  // namespace torvex
