#include "metrics/returns.h"

#include <limits>

#include "base/long_series.h"
#include "indicators/movement.h"
#include "metrics/roundings.h"

namespace torvex {
namespace {

// Returns that only the rounding of the equity sets apart are equal: steady growth has no volatility, and no
// Sharpe ratio of 10^13.
bool are_equal(double best, double worst) {
    return best - worst <= kFewRoundings * (1.0 + std::fmax(std::fabs(best), std::fabs(worst)));
}

}  // namespace

std::vector<double> per_bar_returns(std::span<const double> equity, double initial_equity) {
    std::vector<double> returns;
    per_bar_returns(equity, initial_equity, returns);
    return returns;
}

void per_bar_returns(std::span<const double> equity, double initial_equity, std::vector<double>& returns) {
    make_room(returns, equity.size());
    returns.resize(equity.size());
    double before = initial_equity;
    for (std::size_t bar = 0; bar < equity.size(); ++bar) {
        const double change = (equity[bar] - before) / before;
        returns[bar] = before == 0.0 ? 0.0 : change;
        before = equity[bar];
    }
}

Returns::Returns(std::span<const double> returns, const MetricSettings& settings)
    : settings_(settings), returns_(returns), count_(returns.size()) {
    if (returns.empty()) return;
    double sum = -0.0, best = -std::numeric_limits<double>::infinity(), worst = -best;
    for (const double r : returns) {
        sum += r;
        best = r > best ? r : best;
        worst = r < worst ? r : worst;
        positive_ += r > 0.0;
    }
    if (best < worst) best = worst = std::numeric_limits<double>::quiet_NaN();  // there is no number among them
    mean_ = sum / static_cast<double>(count_);
    best_ = best;
    worst_ = worst;

    double squares = -0.0;
    for (const double r : returns) squares += (r - mean_) * (r - mean_);
    squares_ = are_equal(best, worst) && !std::isnan(squares) ? 0.0 : squares;
}

const Returns::Sums& Returns::sums() const {
    if (sums_) return *sums_;
    const double threshold = settings_.risk_free_per_bar();
    Sums sums;
    for (const double r : returns_) {
        const double c = r - mean_, square = c * c;
        sums.cubes += square * c;
        sums.fourths += square * square;

        const double d = r - threshold, below = value_if(d < 0.0, d);
        sums.gained -= below - d;
        sums.lost -= below;
        sums.squares_below += below * below;
    }
    return sums_.emplace(sums);
}

double Returns::stddev() const {
    return count_ < 2 ? 0.0 : std::sqrt(squares_ / static_cast<double>(count_ - 1));
}

MaybeReal Returns::skewness() const {
    const double cubed = std::pow(variance(), 1.5);
    return cubed == 0.0 ? MaybeReal() : share_of(sums().cubes, count_) / cubed;
}

MaybeReal Returns::kurtosis() const {
    const double squared = variance() * variance();
    return squared == 0.0 ? MaybeReal() : share_of(sums().fourths, count_) / squared - 3.0;
}

MaybeReal Returns::sharpe() const { return ratio(annual_excess(), annual_volatility()); }

MaybeReal Returns::sortino() const {
    const double below = std::sqrt(share_of(sums().squares_below, count_));
    return is_rounding(below) ? MaybeReal() : ratio(annual_excess(), below * root_of_year());
}

MaybeReal Returns::omega() const {
    const bool has_none = std::isnan(sums().gained) || is_rounding(share_of(sums().lost, count_));
    return has_none ? MaybeReal() : ratio(sums().gained, sums().lost);
}

}  // namespace torvex
