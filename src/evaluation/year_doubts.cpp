#include "evaluation/year_doubts.h"

#include <cmath>

#include "base/text.h"
#include "wallet/paper/settings.h"

namespace torvex {

Doubts doubts_about_year(std::span<const Snapshot> bars, double bars_per_year) {
    constexpr std::size_t few = 20;
    if (bars.size() < few || !(bars_per_year > 0.0)) return {};
    const Atom *first = bars.front().timed_atom(), *last = bars.back().timed_atom();
    if (!first || !last || !first->time || !last->time || *last->time <= *first->time) return {};
    const double seconds = static_cast<double>(last->time->milliseconds - first->time->milliseconds) / 1000.0;
    const double found = static_cast<double>(bars.size() - 1) * kSecondsPerYear / seconds;
    // Minutes of a few days are without most nights and weekends, in which an exchange is closed.
    constexpr double week = 7.0 * 86400.0;
    const double most = seconds < week ? 10.0 : 2.0;
    if (found < most * bars_per_year && bars_per_year < 2.0 * found) return {};
    if (!doubts_about(bars).empty()) return {};  // times that are wrong are told as such
    return {fill(
        "a year has about {} of these bars, by their times, and is reckoned to have {}: `bars_per_year` says "
        "how many, and the Sharpe ratio and all else that is told by the year depend on it",
        std::round(found), bars_per_year)};
}

Doubts doubts_about_rate(double risk_free_rate) {
    if (risk_free_rate < 1.0) return {};
    return {fill("a risk-free rate of {} is {} % a year: it is a fraction, and {} % is {}", risk_free_rate,
                 100.0 * risk_free_rate, risk_free_rate, risk_free_rate / 100.0)};
}

}  // namespace torvex
