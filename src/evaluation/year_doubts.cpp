#include "evaluation/year_doubts.h"

#include <cmath>

#include "base/text.h"
#include "wallet/paper/settings.h"

namespace torvex {

std::optional<double> bars_a_year(std::size_t bars, std::optional<Timestamp> first,
                                  std::optional<Timestamp> last) {
    if (!first || !last || *last <= *first || !is_likely(*first)) return std::nullopt;
    const double seconds = time_between(*first, *last) / 1000.0;
    return static_cast<double>(bars - 1) * kSecondsPerYear / seconds;
}
std::optional<double> bars_a_year(std::span<const Snapshot> bars) {
    if (bars.empty()) return std::nullopt;
    const Atom *first = bars.front().timed_atom(), *last = bars.back().timed_atom();
    return first && last ? bars_a_year(bars.size(), first->time, last->time) : std::nullopt;
}

Doubts doubts_about_year(std::size_t bars, std::optional<double> found, double bars_per_year,
                         const char* what_depends) {
    constexpr std::size_t few = 20;
    if (bars < few || !found || !(bars_per_year > 0.0)) return {};
    // Minutes of a few days are without most nights and weekends, in which an exchange is closed.
    constexpr double weeks_a_year = 52.0;
    const double most = static_cast<double>(bars) * weeks_a_year < *found ? 10.0 : 2.0;
    if (*found < most * bars_per_year && bars_per_year < 2.0 * *found) return {};
    return {fill(
        "a year has about {} of these bars, by their times, and is reckoned to have {}: `bars_per_year` says "
        "how many, and {}",
        std::round(*found), bars_per_year, what_depends)};
}
Doubts doubts_about_year(std::span<const Snapshot> bars, double bars_per_year) {
    Doubts doubts = doubts_about_year(bars.size(), bars_a_year(bars), bars_per_year);
    const bool are_times_told = !doubts.empty() && !doubts_about(bars).empty();  // as wrong
    return are_times_told ? Doubts() : doubts;
}

Doubts doubts_about_rate(double risk_free_rate) {
    if (risk_free_rate < 1.0) return {};
    return {fill("a risk-free rate of {} is {} % a year: it is a fraction, and {} % is {}", risk_free_rate,
                 100.0 * risk_free_rate, risk_free_rate, risk_free_rate / 100.0)};
}

}  // namespace torvex
