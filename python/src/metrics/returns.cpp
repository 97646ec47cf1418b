// The functions over a series of returns, and those that judge a Sharpe ratio.
#include "metrics/returns.h"

#include "metrics/ranked.h"
#include "python/src/metrics/arguments.h"
#include "python/src/metrics/metric_classes.h"

namespace torvex::python {
namespace {

// The threshold travels in the field for the risk-free rate, so that `omega` fits of_returns like
// the others. take_rate_and_year would not do: it takes a second argument and voices doubts about
// a yearly rate, while this is a fraction for each bar. With returns 0.03, -0.01 and 0.02 and a
// threshold of 0.01, gains beyond it are 0.02 + 0.01 and the shortfall is 0.02, which gives 1.5.
MetricSettings take_threshold(Arguments& arguments) { return {.risk_free_rate = arguments.take<double>()}; }

// One number out of what a series of returns is like.
template <auto number, auto take_settings = no_settings>
auto of_returns(Arguments& arguments) {
    // The Column stays in a local because Returns is given a span into it. It is also the first
    // argument in Python, so it must be taken before the settings.
    const auto series = arguments.take<Column>();
    const MetricSettings settings = take_settings(arguments);
    // `number` points to a member function of Returns. The inner parentheses are needed, as a call
    // binds tighter than `.*`. The return type follows the member, so plain and optional numbers
    // both pass.
    return (Returns(series.values(), settings).*number)();
}

// The best and the worst are right beside NaN, too, of which the others are warned.
template <auto number>
double of_extremes(Arguments& arguments) {
    // Calls Column::of directly, because take<Column> would go through From<Column>, which is
    // where the warning about NaN at an end is given.
    const Column series = Column::of(arguments.take_object(), "series");
    return (Returns(series.values(), {}).*number)();
}

template <auto number>
auto of_ranked(Arguments& arguments) {
    // The temporary Column lives until the whole expression is done, so the span that Ranked is
    // built from holds while the member runs.
    return (Ranked(arguments.take<Column>().values()).*number)();
}
template <auto number>
double of_tail(Arguments& arguments) {
    // Series and confidence are taken in two statements, which keeps the order of the Python
    // signature.
    const auto series = arguments.take<Column>();
    const auto confidence = arguments.take<double>();
    // A confidence of 95 brings the hint that 95 % is 0.95. It is a warning and no error, and the
    // value is passed on as it came; exactly 1.0 brings no warning.
    if (confidence > 1.0)
        warn(fill("a confidence of {} is a fraction: {} % is {}", confidence, confidence, confidence / 100.0));
    return (Ranked(series.values()).*number)(confidence);
}

// --- Sharpe ratios ----------------------------------------------------------------------------------------

struct Judged {
    // What the judgement of a Sharpe ratio rests on: the ratio, the skewness, the excess kurtosis
    // and the number of returns. The first three may be missing.
    SharpeEstimate estimate;
    // Carried along because ratios come and go annualized, while the returns are counted in bars.
    // An annualized ratio is the square root of this times that of one bar: at 252 bars, 1.587 a
    // year is about 0.1 a bar.
    double bars_per_year;
};
// returns, risk_free_rate, bars_per_year
Judged take_returns(Arguments& arguments) {
    // Measures the estimate from the returns themselves. The rate is taken before the year, and an
    // odd rate brings a warning here.
    const auto series = arguments.take<Column>();
    const MetricSettings settings = take_rate_and_year(arguments);
    // The estimate holds numbers of its own, so it may leave the function although the Column does
    // not.
    return {Returns(series.values(), settings).sharpe_estimate(), settings.bars_per_year};
}
// sharpe_annualized, skewness_biased, excess_kurtosis, n_returns, bars_per_year
Judged take_stats(Arguments& arguments) {
    // Takes ready-made statistics in place of the returns. They are optional, so that the None
    // which `sharpe`, `skewness` or `kurtosis` gives for unvarying returns can be passed straight
    // in and leads to None in the end.
    const MaybeReal sharpe = arguments.take<std::optional<double>>();
    const MaybeReal skewness = arguments.take<std::optional<double>>();
    const MaybeReal kurtosis = arguments.take<std::optional<double>>();
    const auto returns = arguments.take<std::uint64_t>();
    // The fields are filled by position: ratio, skewness, kurtosis, count. No risk-free rate is
    // taken, since the annualized ratio already accounts for it.
    return {{sharpe, skewness, kurtosis, returns}, arguments.take<double>()};
}

// take_judged is either take_returns or take_stats, so that one body serves both the function over
// returns and its `_from_stats` twin.
template <auto take_judged>
MaybeReal probabilistic(Arguments& arguments) {
    // Must be finished before the benchmark is taken. C++ leaves the order in which the arguments
    // of one call are evaluated open, so two takes within one call could swap their values.
    const Judged judged = take_judged(arguments);
    return probabilistic_sharpe(judged.estimate, judged.bars_per_year, arguments.take<double>());
}
template <auto take_judged>
MaybeReal deflated(Arguments& arguments) {
    const Judged judged = take_judged(arguments);
    // In a local for the same reason: the variance is taken inside the call below, and the number
    // of trials comes before it in the Python signature.
    const auto trials = arguments.take<std::uint64_t>();
    // Differs from probabilistic in what the ratio is held against: not a benchmark from the
    // caller, but the ratio that the best of `trials` strategies would reach by luck.
    return deflated_sharpe(judged.estimate, judged.bars_per_year, trials, arguments.take<double>());
}
MaybeReal expected_max(Arguments& arguments) {
    // Needs no returns, only how many strategies were tried and how widely their ratios vary, so
    // it can be used alone to see the bar that deflated sets.
    const auto trials = arguments.take<std::uint64_t>();
    return expected_max_sharpe(trials, arguments.take<double>());
}

}  // namespace

// Each entry pairs a Python signature with a template instance that takes its arguments in that
// order. `sharpe` lists returns, risk_free_rate and bars_per_year because of_returns takes the
// series and take_rate_and_year the other two. Entries without a settings reader fall back on
// no_settings, which takes nothing. A new metric of Returns or Ranked therefore needs an entry
// here and no wrapper, as long as one of the readers fits its arguments.
Functions return_functions() {
    return {
        function<"mean_return", "returns", of_returns<&Returns::mean>>(
            "The mean return of a bar, as a fraction. 0.0 for no returns."),
        function<"median_return", "returns", of_ranked<&Ranked::median>>(
            "The median return of a bar, as a fraction; the mean of the middle two where there are two. 0.0 for\n"
            "no returns."),
        function<"stddev_return", "returns", of_returns<&Returns::stddev>>(
            "The sample standard deviation of the returns, as a fraction: squares are divided by n - 1. 0.0 for\n"
            "fewer than two returns."),
        function<"best_return", "returns", of_extremes<&Returns::best>>(
            "The largest return, as a fraction. 0.0 for no returns."),
        function<"worst_return", "returns", of_extremes<&Returns::worst>>(
            "The smallest return, as a fraction. 0.0 for no returns."),
        function<"positive_bars_ratio", "returns", of_returns<&Returns::positive_share>>(
            "The share of returns above zero, as a fraction of all. 0.0 for no returns."),
        function<"skewness", "returns", of_returns<&Returns::skewness>>(
            "How lopsided the returns are: m3 / m2**1.5, with moments that are divided by n. Negative where losses\n"
            "reach further than gains. None where all returns are equal."),
        function<"kurtosis", "returns", of_returns<&Returns::kurtosis>>(
            "How heavy the tails of the returns are beside a normal distribution's: m4 / m2**2 - 3, with moments\n"
            "that are divided by n. None where all returns are equal."),
        function<"value_at_risk", "returns, confidence", of_tail<&Ranked::value_at_risk>>(
            "The loss that a bar exceeds with a chance of 1 - `confidence`, as a positive fraction: minus that\n"
            "quantile of the returns, which lies on a line between neighbours. 0.0 for no returns."),
        function<"conditional_value_at_risk", "returns, confidence",
                 of_tail<&Ranked::conditional_value_at_risk>>(
            "The mean loss of the worst bars, a share of 1 - `confidence` of them, as a positive fraction. 0.0 for\n"
            "no returns."),
        function<"tail_ratio", "returns", of_ranked<&Ranked::tail_ratio>>(
            "How far the gains reach beside the losses: the 95th percentile of the returns over the 5th, without\n"
            "its sign. None where the 5th is zero, or there are no returns."),
        function<"annualized_return", "returns, bars_per_year", of_returns<&Returns::annual_mean, take_year>>(
            "The mean return times `bars_per_year`, as a fraction. 0.0 for no returns."),
        function<"annualized_volatility", "returns, bars_per_year",
                 of_returns<&Returns::annual_volatility, take_year>>(
            "The sample standard deviation of the returns (n - 1) times the square root of `bars_per_year`, as a\n"
            "fraction. 0.0 for fewer than two returns."),
        function<"sharpe", "returns, risk_free_rate, bars_per_year",
                 of_returns<&Returns::sharpe, take_rate_and_year>>(
            "The annualized return above the annual `risk_free_rate`, over the annualized volatility (n - 1). None\n"
            "where the returns do not vary."),
        function<"sortino", "returns, risk_free_rate, bars_per_year",
                 of_returns<&Returns::sortino, take_rate_and_year>>(
            "As `sharpe`, over the volatility of losses alone: the root of the mean square by which returns fall\n"
            "short of `risk_free_rate` / `bars_per_year`, over all n bars. None where none falls short."),
        function<"omega", "returns, threshold", of_returns<&Returns::omega, take_threshold>>(
            "What the returns above `threshold`, a fraction for each bar, sum up to beyond it, over what the others\n"
            "fall short by. None where none falls short."),
        function<"probabilistic_sharpe", "returns, risk_free_rate, bars_per_year, benchmark_sharpe",
                 probabilistic<take_returns>>(
            "The probability that the true Sharpe ratio lies above `benchmark_sharpe`, from 0 to 1. Few returns, a\n"
            "negative skewness and heavy tails all lower it. Ratios are annualized. None where the returns do not\n"
            "vary."),
        function<
            "probabilistic_sharpe_from_stats",
            "sharpe_annualized, skewness_biased, excess_kurtosis, n_returns, bars_per_year, benchmark_sharpe",
            probabilistic<take_stats>>(
            "`probabilistic_sharpe` from what is known of the returns: their `sharpe`, `skewness`, `kurtosis` and\n"
            "number. None where any of them is None."),
        function<"deflated_sharpe", "returns, risk_free_rate, bars_per_year, n_trials, trial_sharpe_variance",
                 deflated<take_returns>>(
            "The probability, from 0 to 1, that the best of `n_trials` strategies is better than luck alone makes\n"
            "it: `probabilistic_sharpe` against `expected_max_sharpe`. None where either is undefined.\n\n"
            "Without luck a strategy has a ratio of 0 here. Where prices rise, whatever buys has a better one: there the best\n"
            "of many passes, also if it was lucky. So judge by what a run has earned beyond holding, and take the variance of\n"
            "the trials from such returns as well:\n\n"
            "    earned = pandas.Series(report.equity_array, bars.index).pct_change()\n"
            "    beyond = (earned - bars.close.pct_change()).dropna()\n"
            "    metrics.deflated_sharpe(beyond, 0.0, 252, n_trials=20, trial_sharpe_variance=0.3)\n\n"
            "`p_value_rerun` of `MonteCarloConfig(scheme=\"iid\")` asks for the timing as well, and needs no trials."),
        function<"deflated_sharpe_from_stats",
                 "sharpe_annualized, skewness_biased, excess_kurtosis, n_returns, bars_per_year, n_trials, "
                 "trial_sharpe_variance",
                 deflated<take_stats>>(
            "`deflated_sharpe` from what is known of the returns: their `sharpe`, `skewness`, `kurtosis` and\n"
            "number. None where any of them is None."),
        function<"expected_max_sharpe", "n_trials, trial_sharpe_variance", expected_max>(
            "The annualized Sharpe ratio that the best of `n_trials` worthless strategies reaches by luck, where\n"
            "`trial_sharpe_variance` is the variance of their annualized ratios. None for fewer than two trials or\n"
            "a variance that is not above zero."),
    };
}

}  // namespace torvex::python
