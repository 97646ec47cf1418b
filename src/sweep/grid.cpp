#include "sweep/grid.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "base/long_series.h"
#include "base/text.h"
#include "sweep/range.h"

namespace torvex {
namespace {

// How a value is told apart from others: 3 and 3.0 are one number, though they are different values.
std::string spelling(const Json& value) {
    const std::optional<double> number = number_in(value);
    const bool is_exact = number && std::fabs(*number) <= 0x1p53;
    return (number ? "#" : "") + (is_exact ? json(*number) : value.write());
}

Status expect_distinct(const std::string& name, const Json::List& values) {
    std::map<std::string, const Json*> seen;
    for (const Json& value : values) {
        const auto [earlier, is_new] = seen.emplace(spelling(value), &value);
        if (is_new) continue;
        if (*earlier->second == value) {
            return refuse(fill("--params axis `{}` repeats the value `{}` — grid values must be distinct", name,
                               value.write()));
        }
        return refuse(fill(
            "--params axis `{}` repeats one value under two spellings, `{}` and `{}` — grid values must be "
            "distinct",
            name, earlier->second->write(), value.write()));
    }
    return {};
}

// The values on the axis that a value of a grid stands for; none for one that stays as it is.
Result<Json::List> axis_values(const std::string& name, const Json& value) {
    if (value.text()) {
        Result<Json::List> range = range_values(*value.text());
        if (!range) return within(fill("--grid axis `{}`: ", name), std::move(range));
        return range;
    }
    if (!value.list()) return {};
    if (value.list()->empty()) return refuse(fill("--params axis `{}` has an empty list", name));
    if (Status status = expect_distinct(name, *value.list()); !status) {
        return std::unexpected(std::move(status.error()));
    }
    return *value.list();
}

std::size_t capped_product(std::size_t left, std::size_t right) {
    std::size_t product;
    return __builtin_mul_overflow(left, right, &product) ? std::numeric_limits<std::size_t>::max() : product;
}
std::size_t capped_sum(std::size_t left, std::size_t right) {
    std::size_t sum;
    return __builtin_add_overflow(left, right, &sum) ? std::numeric_limits<std::size_t>::max() : sum;
}

// Places from the first to the last: all, or as many as are wanted.
std::vector<std::size_t> spread_over(std::size_t count, std::size_t most) {
    std::vector<std::size_t> places(std::min(count, most));
    for (std::size_t i = 1; i < places.size(); ++i) places[i] = i * (count - 1) / (places.size() - 1);
    return places;
}

std::vector<std::string> columns_of(const std::vector<Subgrid>& subgrids) {
    std::set<std::string> columns, fixed;
    for (const Subgrid& subgrid : subgrids) {
        for (const Axis& axis : subgrid.axes()) columns.insert(axis.name);
        for (const auto& [name, value] : subgrid.fixed()) fixed.insert(name);
    }
    const auto value_in = [](const Subgrid& subgrid, const std::string& name) {
        const auto found = subgrid.fixed().find(name);
        return found == subgrid.fixed().end() ? std::optional<Json>() : found->second;
    };
    for (const std::string& name : fixed) {
        const auto differs = [&](const Subgrid& subgrid) {
            return value_in(subgrid, name) != value_in(subgrids.front(), name);
        };
        if (std::ranges::any_of(subgrids, differs)) columns.insert(name);
    }
    return {columns.begin(), columns.end()};
}

}  // namespace

bool Axis::is_numeric() const {
    return values.size() > 1 &&
           std::ranges::all_of(values, [](const Json& value) { return number_in(value).has_value(); });
}

// --- Subgrid ------------------------------------------------------------------------------------------------

Subgrid::Values::Values(Params same, std::vector<Axis> swept)
    : fixed(std::move(same)), axes(std::move(swept)), strides(axes.size()) {
    for (std::size_t axis = axes.size(); axis-- > 0;) {
        strides[axis] = size;
        size = capped_product(size, axes[axis].values.size());
    }
}

Result<Subgrid> Subgrid::of(const Params& values) {
    Params fixed;
    std::vector<Axis> axes;
    for (const auto& [name, value] : values) {
        Result<Json::List> swept = axis_values(name, value);
        if (!swept) return std::unexpected(std::move(swept.error()));
        if (swept->empty()) {
            fixed.emplace(name, value);
        } else {
            axes.push_back({name, std::move(*swept)});
        }
    }
    return Subgrid(std::make_shared<const Values>(std::move(fixed), std::move(axes)));
}

Params Subgrid::params(std::size_t point) const {
    Params params = fixed();
    for (std::size_t axis = 0; axis < axes().size(); ++axis) {
        params.insert_or_assign(axes()[axis].name, axes()[axis].values[place(point, axis)]);
    }
    return params;
}

// --- Grid ---------------------------------------------------------------------------------------------------

Grid::Grid(std::vector<Subgrid> subgrids) : subgrids_(std::move(subgrids)), columns_(columns_of(subgrids_)) {
    for (const Subgrid& subgrid : subgrids_) {
        starts_.push_back(size_);
        size_ = capped_sum(size_, subgrid.size());
    }
}

std::size_t Grid::block_of(std::size_t point) const {
    return std::ranges::upper_bound(starts_, point) - starts_.begin() - 1;
}

Params Grid::params(std::size_t point) const {
    const std::size_t block = block_of(point);
    return subgrids_[block].params(point - starts_[block]);
}

GridPoint Grid::point(std::size_t point) const {
    const std::size_t block = block_of(point);
    return {subgrids_[block], point - starts_[block]};
}

std::vector<std::size_t> Grid::samples(std::size_t most) const {
    std::vector<std::size_t> samples;
    std::set<std::pair<std::string_view, std::string>> seen;  // blocks often share most of their values
    for (const std::size_t block : spread_over(subgrids_.size(), most)) {
        const Subgrid& subgrid = subgrids_[block];
        samples.push_back(starts_[block]);
        for (std::size_t axis = subgrid.axes().size(); axis-- > 0;) {
            const auto& [name, values] = subgrid.axes()[axis];
            for (const std::size_t place : spread_over(values.size(), most)) {
                const bool is_new = seen.emplace(name, values[place].write()).second;
                if (is_new && place > 0) samples.push_back(starts_[block] + place * subgrid.stride(axis));
            }
        }
    }
    return samples;
}

Status Grid::expect_room(std::size_t bytes_a_point) const {
    if (can_hold({size_, bytes_a_point})) return {};
    const bool is_capped = size_ == std::numeric_limits<std::size_t>::max();
    return refuse(
        fill("the grid has {}{} points, more than there is memory for. Widen its steps or narrow its ranges.",
             is_capped ? "over " : "", size_));
}

Status expect_no_axes(const Params& params) {
    std::vector<std::string_view> axes;
    for (const auto& [name, value] : params) {
        const Result<Json::List> range = value.text() ? range_values(*value.text()) : Json::List();
        if ((range && !range->empty()) || (value.list() && !value.list()->empty())) axes.push_back(name);
    }
    if (axes.empty()) return {};
    return refuse(fill("--params only accepts scalar values; move axis-shaped values to `--grid`: {}",
                       joined(axes, ", ")));
}

}  // namespace torvex
