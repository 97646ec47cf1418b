#include "sweep/breadth.h"

#include <algorithm>
#include <cmath>

#include "metrics/metrics.h"

namespace torvex {
namespace {

struct Matched {
    std::vector<double> left, right;
};

Matched matched(const KeyedSeries& left, const KeyedSeries& right) {
    Matched matched;
    for (std::size_t i = 0, j = 0; i < left.keys.size() && j < right.keys.size();) {
        if (left.keys[i] == right.keys[j]) {
            matched.left.push_back(left.values[i++]);
            matched.right.push_back(right.values[j++]);
        } else if (left.keys[i] < right.keys[j]) {
            ++i;
        } else {
            ++j;
        }
    }
    return matched;
}

// Nothing for a series that never moves.
MaybeReal correlation(const Matched& series) {
    const double left_mean = mean_std(series.left)->mean, right_mean = mean_std(series.right)->mean;
    double left_squares = 0.0, right_squares = 0.0, products = 0.0;
    for (std::size_t i = 0; i < series.left.size(); ++i) {
        const double left = series.left[i] - left_mean, right = series.right[i] - right_mean;
        left_squares += left * left;
        right_squares += right * right;
        products += left * right;
    }
    const MaybeReal correlation = if_finite(products / std::sqrt(left_squares * right_squares));
    return correlation ? MaybeReal(std::clamp(*correlation, -1.0, 1.0)) : correlation;
}

}  // namespace

std::optional<PanelBreadth> breadth_of(std::span<const KeyedSeries> series, std::size_t least) {
    std::vector<const KeyedSeries*> members;
    for (const KeyedSeries& member : series) {
        if (member.keys.size() >= least) members.push_back(&member);
    }
    std::vector<double> correlations;
    for (std::size_t i = 0; i < members.size(); ++i) {
        for (std::size_t j = i + 1; j < members.size(); ++j) {
            const Matched pair = matched(*members[i], *members[j]);
            if (pair.left.size() < least) continue;
            if (const MaybeReal measured = correlation(pair)) correlations.push_back(*measured);
        }
    }
    const std::optional<MeanStd> together = mean_std(correlations);
    if (!together) return std::nullopt;
    const auto count = static_cast<double>(members.size());
    return PanelBreadth{count / (std::max(together->mean, 0.0) * (count - 1.0) + 1.0), together->mean,
                        members.size(), correlations.size()};
}

}  // namespace torvex
