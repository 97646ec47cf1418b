#include "sweep/lattice.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/text.h"
#include "metrics/metrics.h"

namespace torvex {
namespace {

std::vector<double> numbers_of(const Axis& axis) {
    std::vector<double> numbers;
    for (const Json& value : axis.values) numbers.push_back(*number_in(value));
    return numbers;
}

std::vector<double> gaps_between(std::span<const double> ascending) {
    std::vector<double> gaps;
    for (std::size_t i = 1; i < ascending.size(); ++i) gaps.push_back(ascending[i] - ascending[i - 1]);
    return gaps;
}

std::vector<double> logarithms(std::vector<double> numbers) {
    for (double& number : numbers) number = std::log(number);
    return numbers;
}

// How unevenly values are spread: the deviation of their gaps, as a share of the mean gap.
MaybeReal unevenness(std::span<const double> ascending) {
    const auto [mean, std] = *mean_std(gaps_between(ascending));
    if (mean == 0.0 || !std::isfinite(mean)) return {};
    return std / std::fabs(mean);
}

AxisScale natural_scale(std::span<const double> ascending) {
    if (ascending.front() <= 0.0) return AxisScale::linear;
    const MaybeReal as_they_are = unevenness(ascending),
                    in_logarithms = unevenness(logarithms({ascending.begin(), ascending.end()}));
    const bool is_log = as_they_are && in_logarithms && *in_logarithms <= 0.5 * *as_they_are;
    return is_log ? AxisScale::log : AxisScale::linear;
}

double median(std::vector<double> values) {
    std::ranges::sort(values);
    const std::size_t middle = values.size() / 2;
    return values.size() % 2 ? values[middle] : std::midpoint(values[middle - 1], values[middle]);
}

}  // namespace

std::vector<std::size_t> places_in_order(const Axis& axis, bool as_listed) {
    std::vector<std::size_t> places(axis.values.size());
    std::iota(places.begin(), places.end(), 0);
    if (as_listed) return places;
    const std::vector<double> numbers = numbers_of(axis);
    std::ranges::stable_sort(places, {}, [&](std::size_t place) { return numbers[place]; });
    return places;
}

Result<Spacing> spacing_of(const Axis& axis, std::optional<AxisScale> scale) {
    Spacing spacing{places_in_order(axis, scale == AxisScale::index), {}, true};
    std::vector<double>& steps = spacing.steps;
    steps.resize(axis.values.size());
    std::iota(steps.begin(), steps.end(), 0.0);
    if (scale == AxisScale::index) return spacing;

    std::vector<double> ascending = numbers_of(axis);
    std::ranges::sort(ascending);
    if (!scale) scale = natural_scale(ascending);
    if (scale == AxisScale::log) {
        if (ascending.front() <= 0.0) {
            return refuse(fill(
                "--smooth-scale pins axis `{}` to `log`, but it contains a non-positive value — log distance "
                "is undefined there; use `linear` or `index`",
                axis.name));
        }
        ascending = logarithms(std::move(ascending));
    }
    const std::vector<double> gaps = gaps_between(ascending);
    const double step = median(gaps);
    const auto is_one_step = [&](double gap) { return std::fabs(gap - step) <= 1e-9 * std::fabs(step); };
    spacing.is_regular = step <= 0.0 || std::ranges::all_of(gaps, is_one_step);
    if (spacing.is_regular) return spacing;
    for (std::size_t i = 0; i < steps.size(); ++i) steps[i] = ascending[i] / step;
    return spacing;
}

}  // namespace torvex
