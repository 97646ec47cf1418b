#include "strategies/sizing.h"

#include <limits>

#include "indicators/sizing.h"
#include "indicators/windows/window_stats.h"
#include "runtime/over.h"

namespace torvex {
namespace {

// Reckoned anew on the bar after a trade, and held until the next.
struct FractionalKelly {
    using Step = double(double);
    WindowStats stats;
    double kelly_fraction;
    MaybeReal fraction{};

    MaybeReal push(MaybeReal trade_return) {
        if (!trade_return || !stats.update(*trade_return)) return fraction;
        // Gains that are equal but for roundings and costs, as a take-profit makes them, tell of no risk to reckon with.
        const double mean = stats.mean(), variance = stats.variance();
        const bool is_known = std::sqrt(variance) > std::fmax(kRounding, 0.01 * mean) || !(mean > -kRounding);
        fraction = is_known ? MaybeReal(std::fmax(0.0, mean * kelly_fraction / variance)) : MaybeReal();
        return fraction;
    }
    MaybeReal value() const { return fraction; }

    static constexpr auto fields() {
        return std::tuple{state("stats", &FractionalKelly::stats),
                          parameter("kelly_fraction", &FractionalKelly::kelly_fraction),
                          state("value", &FractionalKelly::fraction)};
    }
};

struct Seeded {
    using Step = double(double);
    static constexpr bool fills_gaps = true;
    double seed;
    MaybeReal last{};

    MaybeReal push(MaybeReal size) {
        if (!size.lacks_bar()) last = size;
        return value();
    }
    MaybeReal value() const { return last.value_or(seed); }
    Readiness readiness(Readiness) const { return {}; }
    static constexpr auto fields() {
        return std::tuple{parameter("seed", &Seeded::seed), state("size", &Seeded::last)};
    }
};

}  // namespace

Result<Chain<Snapshot, double>> fractional_kelly(Joint<Book> book, std::size_t window, double kelly_fraction,
                                                 double seed) {
    if (!(kelly_fraction > 0.0)) return refuse("kelly_fraction must be > 0");
    if (window < 2) return refuse("window must be >= 2 (variance needs 2+ samples)");
    const FractionalKelly kelly{WindowStats(window), kelly_fraction};
    return noting_percent(over(Seeded{seed}, over(kelly, trade_return_of(std::move(book)))), "kelly_fraction",
                          kelly_fraction, 5.0);
}

Result<Chain<Snapshot, double>> drawdown_throttle(Joint<Book> book, double max_drawdown) {
    if (!(max_drawdown > 0.0)) return refuse("max_drawdown must be > 0");
    const auto throttle = [max_drawdown](const Book& read) -> MaybeReal {
        const double peak = read.equity_peak();
        if (std::fabs(peak) < std::numeric_limits<double>::epsilon()) return {};
        return std::clamp((read.equity() - peak) / peak / max_drawdown + 1.0, 0.0, 1.0);
    };
    return noting_percent(Figure<Book>(std::move(book), throttle), "max_drawdown", max_drawdown, 2.0);
}

Result<Chain<Snapshot, double>> equity_vol_target(Joint<Book> book, double target, std::size_t window,
                                                  double bars_per_year, double seed) {
    auto size = vol_target_of_returns(return_per_bar_of(std::move(book)), target, window, bars_per_year);
    if (!size) return size;
    return over(Seeded{seed}, *std::move(size));
}

}  // namespace torvex
