// What the points of a grid find around them along one axis.
//
// A kernel over several axes is the product of one for each, so that each axis can take up what those before it have
// gathered, however wide the kernel is.
#pragma once

#include <span>

#include "sweep/lattice.h"

namespace torvex {

// What a neighbour counts for, by its distance in steps of the grid. The point itself counts for 1.
struct Kernel {
    enum Shape : std::uint8_t { box, triangle, gaussian };

    Shape shape;
    double width;  // the radius, or a gaussian's bandwidth

    static Result<Kernel> parse(std::string_view text);  // "box:2", "triangle", "gaussian:1.5"

    double reach() const;  // beyond it nothing counts
    double weight(double distance) const;
    double full_weight() const;  // of all that a point within a regular axis finds along it
};

// Keys by their weights, and the weights.
struct Gathered {
    double keys = 0.0, weight = 0.0;
};

// `stride` lies between two points that are next to each other on the axis.
std::vector<Gathered> gather(std::span<const Gathered> points, const Spacing& spacing, const Kernel& kernel,
                             std::size_t stride);

}  // namespace torvex
