#include "strategies/selection.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/error.h"

namespace torvex {
namespace {

constexpr std::size_t kDeepest = 256;

enum class Rank { highest, lowest };

std::vector<std::size_t> ranked_take(std::vector<std::size_t> candidates, std::span<const double> scores,
                                     std::uint64_t count, Rank rank) {
    if (count >= candidates.size()) return candidates;
    const auto comes_before = [&](std::size_t left, std::size_t right) {
        const double a = scores[left], b = scores[right];
        if (std::isnan(a) || std::isnan(b) || a == b) {
            return std::isnan(a) == std::isnan(b) ? left < right : std::isnan(b);
        }
        return rank == Rank::highest ? a > b : a < b;
    };
    const auto end = candidates.begin() + static_cast<std::ptrdiff_t>(count);
    std::ranges::nth_element(candidates, end, comes_before);
    candidates.erase(end, candidates.end());
    return candidates;
}

std::uint64_t fraction_of(std::size_t count, double fraction) {
    if (!(fraction > 0.0)) return 0;
    const double taken = std::ceil(fraction * static_cast<double>(count));
    return taken < static_cast<double>(count) ? static_cast<std::uint64_t>(taken) : count;
}

}  // namespace

Selection Selection::within(const Selection& of, Select select) {
    if (of.depth_ >= kDeepest) throw Stopped("selection rules are nested too deeply");
    return Selection(std::move(select), of.depth_ + 1);
}

Selection Selection::nothing() {
    return Selection([](std::span<const double>) { return Sides(); });
}

Selection Selection::everything() {
    return Selection([](std::span<const double> scores) {
        std::vector<std::size_t> all(scores.size());
        std::iota(all.begin(), all.end(), std::size_t{0});
        return Sides{all, all};
    });
}

Selection Selection::top_bottom(std::uint64_t longs, std::uint64_t shorts, Selection of) {
    return within(of, [=](std::span<const double> scores) {
        Sides sides = of.select(scores);
        return Sides{ranked_take(std::move(sides.longs), scores, longs, Rank::highest),
                     ranked_take(std::move(sides.shorts), scores, shorts, Rank::lowest)};
    });
}

Selection Selection::threshold(double long_min, double short_max, Selection of) {
    return within(of, [=](std::span<const double> scores) {
        Sides sides = of.select(scores);
        std::erase_if(sides.longs, [&](std::size_t place) { return !(scores[place] >= long_min); });
        std::erase_if(sides.shorts, [&](std::size_t place) { return !(scores[place] <= short_max); });
        return sides;
    });
}

Selection Selection::quantile(double long_q, double short_q, Selection of) {
    return within(of, [=](std::span<const double> scores) {
        Sides sides = of.select(scores);
        const std::uint64_t longs = fraction_of(sides.longs.size(), long_q),
                            shorts = fraction_of(sides.shorts.size(), short_q);
        return Sides{ranked_take(std::move(sides.longs), scores, longs, Rank::highest),
                     ranked_take(std::move(sides.shorts), scores, shorts, Rank::lowest)};
    });
}

}  // namespace torvex
