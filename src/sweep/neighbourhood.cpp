/*
 * Adds up weighted neighbours along one axis of a grid, and reads and evaluates the kernels that
 * give the weights. `gather` copies the points into lines sorted by value, so that the neighbours
 * of a value lie side by side. For each value `Neighbours` then gives one window and its weights,
 * which serve for every line, and the weighted sums go back to the places the points came from.
 * The kernel's reach bounds the window, and its weight fills it.
 */
#include "sweep/neighbourhood.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/numbers.h"
#include "base/parallel.h"
#include "base/text.h"

namespace torvex {
namespace {

// In four sums side by side, for a processor waits for one before it adds to it again.
Gathered weighted_sum(std::span<const Gathered> points, const double* weights) {
    Gathered sums[4];
    const auto add = [&](Gathered& sum, std::size_t i) {
        sum.keys += weights[i] * points[i].keys;
        sum.weight += weights[i] * points[i].weight;
    };
    std::size_t i = 0;
    for (; i + 4 <= points.size(); i += 4) {
        for (std::size_t lane = 0; lane < 4; ++lane) add(sums[lane], i + lane);
    }
    // Up to three points are left over: of 10, two rounds take 0 to 7 and this takes 8 and 9.
    for (; i < points.size(); ++i) add(sums[0], i);
    return {sums[0].keys + sums[1].keys + (sums[2].keys + sums[3].keys),
            sums[0].weight + sums[1].weight + (sums[2].weight + sums[3].weight)};
}

// The values on an axis that count for one of them, and for how much.
class Neighbours {
public:
    Neighbours(const Spacing& spacing, const Kernel& kernel) : steps_(spacing.steps), kernel_(kernel) {
        if (!spacing.is_regular) return;
        // The distances are whole steps, so that all values find the same weights around them.
        const std::size_t radius = std::min(kernel.reach(), static_cast<double>(steps_.size() - 1));
        // Holds 2 * radius + 1 weights with distance 0 in the middle: `box:2` and `triangle:2` get
        // the distances 2, 1, 0, 1, 2. The radius stops at the length of the axis, so a huge width
        // makes no huge table.
        for (std::size_t i = 0; i <= 2 * radius; ++i) {
            common_.push_back(kernel.weight(std::fabs(static_cast<double>(i) - static_cast<double>(radius))));
        }
    }

    struct Window {
        std::size_t first, count;
        // Points into `common_` or into the caller's room, so it is good only as long as both stay
        // unchanged.
        const double* weights;
    };
    // The room is for the weights, where the value has some of its own.
    Window around(std::size_t value, std::vector<double>& room) const {
        // The hair on top keeps a neighbour at exactly the reach inside when its step was rounded.
        // Both searches below need the steps in ascending order.
        const double at = steps_[value], reach = kernel_.reach() + 1e-9;
        const auto first =
                       std::ranges::partition_point(steps_, [&](double other) { return at - other > reach; }),
                   last =
                       std::ranges::partition_point(steps_, [&](double other) { return other - at <= reach; });
        const std::size_t start = first - steps_.begin(), count = last - first;
        // Moves back from the middle by as many values as the window has before this one. With
        // radius 2, value 1 starts at 0, so the weights begin at index 1 with the distances 1, 0,
        // 1, 2.
        if (!common_.empty()) return {start, count, &common_[common_.size() / 2 - (value - start)]};
        room.clear();
        for (auto step = first; step != last; ++step) room.push_back(kernel_.weight(std::fabs(*step - at)));
        return {start, count, room.data()};
    }

private:
    // Held by reference: the spacing and the kernel must outlive this object.
    const std::vector<double>& steps_;
    const Kernel& kernel_;
    std::vector<double> common_;
};

}  // namespace

std::vector<Gathered> gather(std::span<const Gathered> points, const Spacing& spacing, const Kernel& kernel,
                             std::size_t stride) {
    const std::size_t values = spacing.places.size(), lines = points.size() / values;
    const auto place = [&](std::size_t line, std::size_t value) {
        return line / stride * stride * values + spacing.places[value] * stride + line % stride;
    };
    // Line after line, each in the order of its values.
    std::vector<Gathered> sorted(points.size()), gathered(points.size());
    for (std::size_t line = 0; line < lines; ++line) {
        for (std::size_t value = 0; value < values; ++value)
            sorted[line * values + value] = points[place(line, value)];
    }
    const Neighbours neighbours(spacing, kernel);
    // May run for several values at once without a lock, because each call has its own room and
    // writes only the places of its own value.
    const auto gather_at = [&](std::size_t value) {
        std::vector<double> room;
        const auto [first, count, weights] = neighbours.around(value, room);
        for (std::size_t line = 0; line < lines; ++line) {
            gathered[place(line, value)] =
                weighted_sum(std::span(sorted).subspan(line * values + first, count), weights);
        }
    };
    // Threads are worth it only for wide kernels on long axes.
    constexpr double kMuch = 1e7;
    // Estimates the additions: a million points with a reach of 6 on a long axis make 1.2e7,
    // enough for threads.
    const double work = static_cast<double>(points.size()) * std::fmin(2.0 * kernel.reach(), values);
    const std::atomic<bool> never = false;
    parallel_for(values, never, gather_at, work > kMuch ? kAllThreads : 1);
    return gathered;
}

// --- kernels ------------------------------------------------------------------------------------------------

Result<Kernel> Kernel::parse(std::string_view text) {
    // Without a colon the whole text is the name and the width is 1.
    const auto colon = text.find(':');
    const std::string_view name = trimmed(text.substr(0, colon));
    const bool has_width = colon != text.npos;
    const std::string_view width = has_width ? trimmed(text.substr(colon + 1)) : "1";
    if (name == "box" || name == "triangle") {
        const Result<std::uint64_t> radius = parse_integer<std::uint64_t>(width);
        if (!radius) {
            return refuse(fill("`{}` takes a whole-number radius in grid steps, got `{}`", name, width));
        }
        return Kernel{name == "box" ? box : triangle, static_cast<double>(*radius)};
    }
    if (name != "gaussian") {
        return refuse(
            fill("unknown smoothing kernel `{}` — expected `box:R`, `triangle:R` or `gaussian:S` (R a radius "
                 "in grid steps, S a bandwidth in grid steps)",
                 name));
    }
    const Result<double> bandwidth = parse_real(width);
    if (!bandwidth) return refuse(fill("`gaussian` takes a bandwidth in grid steps, got `{}`", width));
    // Written as a negation so that NaN is refused too.
    if (!(*bandwidth > 0.0) || std::isinf(*bandwidth)) {
        return refuse(fill("`gaussian` bandwidth must be > 0 (got {})", *bandwidth));
    }
    return Kernel{gaussian, *bandwidth};
}

// A gaussian is cut at three bandwidths, rounded up to a whole step: 1.5 reaches 5.
double Kernel::reach() const { return shape == gaussian ? std::ceil(3.0 * width) : width; }

double Kernel::weight(double distance) const {
    switch (shape) {
        case box:
            return 1.0;
        case triangle:
            // Dividing by one more than the radius lets the outermost neighbour still count:
            // `triangle:2` gives 1, 2/3 and 1/3, and would reach 0 only at distance 3.
            return std::fmax(1.0 - distance / (width + 1.0), 0.0);
        default:
            return std::exp(-0.5 * (distance / width) * (distance / width));
    }
}

double Kernel::full_weight() const {
    if (shape == box) return 2.0 * width + 1.0;
    if (shape == triangle) return width + 1.0;
    // The sum over so many steps is the area under the curve to the last digit.
    constexpr double kMany = 1e6;
    // Spares a loop of over a million steps. The area runs half a step past the reach, since each
    // term of the sum stands for a strip one step wide.
    if (reach() > kMany) {
        return width * std::sqrt(2.0 * std::numbers::pi) *
               std::erf((reach() + 0.5) / width / std::numbers::sqrt2);
    }
    // The point itself counts once, each further distance twice, for both sides.
    double sum = 1.0;
    for (double steps = 1.0; steps <= reach(); ++steps) sum += 2.0 * weight(steps);
    return sum;
}

}  // namespace torvex
