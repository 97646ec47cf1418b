// What a sweep tries: the values on each axis of a grid, combined with those on every other. Points are counted
// block by block, within a block the last axis turns fastest, and what a point stands for is worked out from its
// number: the points themselves are nowhere held.
#pragma once

#include <limits>
#include <vector>

#include "spec/document/placeholders.h"

namespace torvex {

struct Axis {
    std::string name;
    Json::List values;  // distinct, and at least one

    // Whether its values have distances: there are two at least, and all are numbers.
    bool is_numeric() const;
};

// Axes that are combined with each other, and the values that stay the same meanwhile. Copies share them.
class Subgrid {
public:
    // Lists are axes, and so are texts such as "20..200:20"; every other value stays.
    static Result<Subgrid> of(const Params& values);

    const Params& fixed() const { return values_->fixed; }
    const std::vector<Axis>& axes() const { return values_->axes; }  // by name

    // At most what the type holds.
    std::size_t size() const { return values_->size; }

    // The distance between the numbers of two points that differ by one place on this axis alone.
    std::size_t stride(std::size_t axis) const { return values_->strides[axis]; }
    std::size_t place(std::size_t point, std::size_t axis) const {
        return point / stride(axis) % axes()[axis].values.size();
    }

    Params params(std::size_t point) const;

private:
    struct Values {
        Values(Params fixed, std::vector<Axis> axes);

        Params fixed;
        std::vector<Axis> axes;
        std::vector<std::size_t> strides;
        std::size_t size = 1;
    };
    explicit Subgrid(std::shared_ptr<const Values> values) : values_(std::move(values)) {}

    std::shared_ptr<const Values> values_;
};

// A point that is kept when the rest of the grid is gone.
struct GridPoint {
    Subgrid block;
    std::size_t number;  // within the block

    Params params() const { return block.params(number); }
};

class Grid {
public:
    explicit Grid(std::vector<Subgrid> subgrids);

    const std::vector<Subgrid>& subgrids() const { return subgrids_; }
    std::size_t size() const { return size_; }

    // Names of all axes, and of what stays the same within blocks but not in all of them alike.
    const std::vector<std::string>& columns() const { return columns_; }

    Params params(std::size_t point) const;
    GridPoint point(std::size_t point) const;

    // A few points that have every value between them; or fewer, with at most so many values of each axis, and of so many
    // blocks, from the first to the last.
    std::vector<std::size_t> samples(std::size_t most = std::numeric_limits<std::size_t>::max()) const;

    // Refuses a grid of so many points that what is told of them, so many bytes a point, has no room.
    Status expect_room(std::size_t bytes_a_point) const;

private:
    std::size_t block_of(std::size_t point) const;

    std::vector<Subgrid> subgrids_;
    std::vector<std::size_t> starts_;  // the number of each block's first point
    std::vector<std::string> columns_;
    std::size_t size_ = 0;
};

// Refuses axes where one value is wanted for a whole sweep.
Status expect_no_axes(const Params& params);

}  // namespace torvex
