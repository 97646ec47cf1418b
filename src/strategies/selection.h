// Which symbols of a basket are held long and which short, by their scores. Rules narrow each other: each
// chooses, side by side, among what its inner rule has chosen.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace torvex {

class Selection {
public:
    // Symbols are named by their places in the list of scores, which is in the order of their texts. A symbol
    // may be on both sides.
    struct Sides {
        std::vector<std::size_t> longs, shorts;
    };

    static Selection nothing();
    static Selection everything();
    // The highest scores long and the lowest short. Of equal scores the first symbol wins; a score that is no
    // number comes last.
    static Selection top_bottom(std::uint64_t longs, std::uint64_t shorts, Selection of);
    // Scores at or above one level long, and at or below the other short.
    static Selection threshold(double long_min, double short_max, Selection of);
    // The same as top_bottom for a fraction of each side, rounded up.
    static Selection quantile(double long_q, double short_q, Selection of);

    Sides select(std::span<const double> scores) const { return select_(scores); }

private:
    using Select = std::function<Sides(std::span<const double>)>;
    explicit Selection(Select select, std::size_t depth = 1) : select_(std::move(select)), depth_(depth) {}
    static Selection within(const Selection& of, Select select);

    Select select_;
    std::size_t depth_;
};

}  // namespace torvex
