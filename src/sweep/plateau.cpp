/*
 * Finds the largest connected region of points whose values lie near the best one. `plateau_size`
 * takes the best over the whole grid, marks the points within the band and hands each subgrid's
 * marks to a `Plain`, which fills region after region from a stack. Regions do not cross from one
 * subgrid to another. The keys must come in the order of the subgrids and of the points in them.
 */
#include "sweep/plateau.h"

#include <cmath>

#include "sweep/ranking.h"

namespace torvex {
namespace {

// One block, and which of its points are near the best.
class Plain {
public:
    Plain(const Subgrid& subgrid, std::vector<bool> high, const AxisScales& scales)
        : subgrid_(subgrid), high_(std::move(high)) {
        for (std::size_t axis = 0; axis < subgrid.axes().size(); ++axis) {
            // An axis without numbers has no order to be next in, so no region spreads along it.
            if (!subgrid.axes()[axis].is_numeric()) continue;
            const bool as_listed = scales.of(subgrid.axes()[axis].name) == AxisScale::index;
            const std::vector<std::size_t> places = places_in_order(subgrid.axes()[axis], as_listed);
            Neighbours& neighbours = lattice_.emplace_back(Neighbours{axis, std::vector<Pair>(places.size())});
            // Neighbours go by the order of values, not of places: for places 2, 0, 1 in order,
            // place 0 lies between 2 and 1, and place 2 gets itself and 0.
            for (std::size_t i = 0; i < places.size(); ++i) {
                neighbours.of[places[i]] = {places[i > 0 ? i - 1 : 0],
                                            places[std::min(i + 1, places.size() - 1)]};
            }
        }
    }

    // Uses up the marks, so it can be asked only once.
    std::size_t largest_region() {
        std::size_t largest = 0;
        for (std::size_t point = 0; point < high_.size(); ++point) {
            largest = std::max(largest, region_at(point));
        }
        return largest;
    }

private:
    using Pair = std::array<std::size_t, 2>;
    struct Neighbours {
        std::size_t axis;
        std::vector<Pair> of;  // the places next to each place, which is its own neighbour at an end
    };

    // Counts a region once: its points are taken off the plain.
    std::size_t region_at(std::size_t start) {
        std::size_t size = 0;
        std::vector<std::size_t> reached;
        // The mark goes when a point is put on the stack, not when it is taken off. So no point is
        // counted twice, and a place that is its own neighbour at an end adds nothing.
        const auto reach = [&](std::size_t point) {
            if (!high_[point]) return;
            high_[point] = false;
            reached.push_back(point);
        };
        for (reach(start); !reached.empty(); ++size) {
            const std::size_t point = reached.back();
            reached.pop_back();
            for (const auto& [axis, neighbours] : lattice_) {
                const std::size_t place = subgrid_.place(point, axis), stride = subgrid_.stride(axis);
                // Swaps only the place on this axis: point 7 at place 1 with stride 3 goes to
                // place 2 as 7 - 3 + 6 = 10.
                for (const std::size_t next : neighbours[place]) reach(point - place * stride + next * stride);
            }
        }
        return size;
    }

    const Subgrid& subgrid_;
    std::vector<bool> high_;
    std::vector<Neighbours> lattice_;
};

}  // namespace

std::size_t plateau_size(const Grid& grid, std::span<const SmoothedKey> keys, Better better,
                         const AxisScales& scales) {
    std::vector<MaybeReal> values;
    for (const SmoothedKey& key : keys) values.push_back(key.value);
    const std::optional<std::size_t> best = best_of(values, better);
    if (!best) return 0;
    // Taken from the size of the best, so it also works below zero: with -2 as the highest, values
    // down to -2.1 count. A best of 0 leaves only its equals.
    const double top = *values[*best], band = 0.05 * std::fabs(top);
    const auto is_high = [&](MaybeReal value) {
        return value && (better == Better::lower ? *value <= top + band : *value >= top - band);
    };

    std::size_t largest = 0, start = 0;
    for (const Subgrid& subgrid : grid.subgrids()) {
        std::vector<bool> high;
        for (std::size_t point = 0; point < subgrid.size(); ++point) {
            high.push_back(is_high(values[start + point]));
        }
        start += subgrid.size();
        largest = std::max(largest, Plain(subgrid, std::move(high), scales).largest_region());
    }
    return largest;
}

}  // namespace torvex
