#include "sweep/smoothing.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/fixed.h"
#include "base/text.h"

namespace torvex {
namespace {

constexpr std::pair<std::string_view, AxisScale> kScales[] = {
    {"linear", AxisScale::linear}, {"log", AxisScale::log}, {"index", AxisScale::index}};

Result<AxisScale> scale_named(std::string_view name) {
    for (const auto& [known, scale] : kScales) {
        if (known == name) return scale;
    }
    return refuse(fill("unknown smoothing scale `{}` — expected `linear`, `log` or `index`", name));
}

std::set<std::string> axis_names(const Grid& grid) {
    std::set<std::string> names;
    for (const Subgrid& subgrid : grid.subgrids()) {
        for (const Axis& axis : subgrid.axes()) names.insert(axis.name);
    }
    return names;
}

Status expect_axes(const AxisScales& scales, const std::set<std::string>& names) {
    std::vector<std::string_view> unknown;
    for (const auto& [name, scale] : scales.by_axis) {
        if (!names.contains(name)) unknown.push_back(name);
    }
    if (unknown.empty()) return {};
    const bool is_one = unknown.size() == 1;
    return refuse(fill("--smooth-scale pins {} that {} no swept axis: {} — {}", is_one ? "a name" : "names",
                       is_one ? "matches" : "match", joined(unknown, ", "),
                       names.empty() ? "the grid sweeps no axes" : "swept axes are: " + joined(names, ", ")));
}

Status expect_lattice(const Grid& grid, const std::set<std::string>& names) {
    const auto has_lattice = [](const Subgrid& subgrid) {
        return std::ranges::any_of(subgrid.axes(), &Axis::is_numeric);
    };
    if (std::ranges::any_of(grid.subgrids(), has_lattice)) return {};
    return refuse(fill(
        "--smooth has no lattice to average over: no subgrid sweeps a numeric axis of two or more values, so "
        "every point would be its own neighbourhood and keep the raw key it already has — and "
        "--smooth-min-support could not catch that, since a point with no neighbourhood has no support to "
        "compare a floor against. {}. Smoothing reads a neighbourhood per subgrid, and an enumerated point "
        "list is one one-point subgrid per point: pass the swept axes as a block (`FAST=[3..12],SLOW=[20..60:5]`) "
        "instead",
        names.empty()
            ? "the grid sweeps no axes at all"
            : fill("the only axes are: {} — each is categorical or pinned to one value", joined(names, ", "))));
}

// Whether the values of each axis have distances, as far as it is smoothed over.
Status expect_distances(const Grid& grid, const AxisScales& scales) {
    for (const Subgrid& subgrid : grid.subgrids()) {
        for (const Axis& axis : subgrid.axes()) {
            if (!axis.is_numeric()) continue;
            if (const Result<Spacing> spacing = spacing_of(axis, scales.of(axis.name)); !spacing) {
                return std::unexpected(spacing.error());
            }
        }
    }
    return {};
}

void smooth_block(const Subgrid& subgrid, std::span<const MaybeReal> keys, const Smoothing& smoothing,
                  std::span<SmoothedKey> smoothed) {
    std::vector<Gathered> gathered;
    double full_weight = 1.0;
    for (std::size_t axis = 0; axis < subgrid.axes().size(); ++axis) {
        if (!subgrid.axes()[axis].is_numeric()) continue;
        const Spacing spacing =
            spacing_of(subgrid.axes()[axis], smoothing.scales.of(subgrid.axes()[axis].name)).value();
        if (gathered.empty()) {
            for (const MaybeReal key : keys) gathered.push_back(key ? Gathered{*key, 1.0} : Gathered());
        }
        gathered = gather(gathered, spacing, smoothing.kernel, subgrid.stride(axis));
        full_weight *= smoothing.kernel.full_weight();
    }
    for (std::size_t point = 0; point < keys.size(); ++point) {
        if (gathered.empty()) {
            if (smoothing.min_support == 0.0) smoothed[point].value = keys[point];
            continue;
        }
        const auto [sum, weight] = gathered[point];
        const double support = weight / full_weight;
        smoothed[point].support = support;
        // The sums of equal weights differ in their last digits.
        const bool is_supported = support + 1e-12 >= smoothing.min_support;
        if (keys[point] && is_supported) smoothed[point].value = if_finite(sum / weight);
    }
}

}  // namespace

// --- what users write ---------------------------------------------------------------------------------------

Result<AxisScales> AxisScales::parse(std::string_view text) {
    AxisScales scales;
    for (std::string_view rest = text; !rest.empty();) {
        const auto comma = std::min(rest.find(','), rest.size());
        const std::string_view term = trimmed(rest.substr(0, comma));
        rest.remove_prefix(std::min(comma + 1, rest.size()));
        if (term.empty()) continue;

        const auto colon = term.rfind(':');
        const std::string_view axis = colon == term.npos ? "" : trimmed(term.substr(0, colon));
        if (colon != term.npos && axis.empty()) {
            return refuse(fill("`{}` names no axis — write `NAME:SCALE`", term));
        }
        const Result<AxisScale> scale =
            scale_named(colon == term.npos ? term : trimmed(term.substr(colon + 1)));
        if (!scale) return std::unexpected(scale.error());
        if (!axis.empty()) {
            scales.by_axis.insert_or_assign(std::string(axis), *scale);
        } else if (scales.for_all && scales.for_all != *scale) {
            return refuse(
                fill("conflicting grid-wide scales in `{}` — pass at most one bare scale name, and use "
                     "`NAME:SCALE` for per-axis overrides",
                     text));
        } else {
            scales.for_all = *scale;
        }
    }
    if (scales.for_all || !scales.by_axis.empty()) return scales;
    return refuse(fill("`{}` sets no scale — expected `linear`, `log`, `index`, or `NAME:SCALE` terms", text));
}

std::optional<AxisScale> AxisScales::of(std::string_view axis) const {
    const auto own = by_axis.find(axis);
    return own == by_axis.end() ? for_all : own->second;
}

Status check_min_support(double support) {
    if (support >= 0.0 && support <= 1.0) return {};
    return refuse(fill("--smooth-min-support must be in 0..=1 (got {})", support));
}

Status Smoothing::check(const Grid& grid) const {
    const std::set<std::string> names = axis_names(grid);
    if (Status status = expect_axes(scales, names); !status) return status;
    if (Status status = expect_lattice(grid, names); !status) return status;
    return expect_distances(grid, scales);
}

// --- smoothing ----------------------------------------------------------------------------------------------

Result<std::vector<SmoothedKey>> smoothed(const Grid& grid, std::span<const MaybeReal> keys,
                                          const Smoothing& smoothing) {
    ensure(keys.size() == grid.size(), "there must be one ranking key for each point of the grid");
    std::vector<SmoothedKey> smoothed(keys.size());
    std::size_t start = 0;
    for (const Subgrid& subgrid : grid.subgrids()) {
        smooth_block(subgrid, keys.subspan(start, subgrid.size()), smoothing,
                     std::span(smoothed).subspan(start, subgrid.size()));
        start += subgrid.size();
    }
    const bool any_key = std::ranges::any_of(keys, &MaybeReal::has_value);
    const bool any_left =
        std::ranges::any_of(smoothed, [](const SmoothedKey& key) { return key.value.has_value(); });
    if (!any_key || any_left || smoothing.min_support == 0.0) return smoothed;
    double best = 0.0;
    for (const SmoothedKey& key : smoothed) best = std::fmax(best, key.support.value_or(0.0));
    return refuse(fill(
        "--smooth-min-support {} discarded every grid point (best realized support was {}). Lower it, shrink the "
        "kernel radius, or widen the grid — an axis shorter than the kernel's diameter leaves no fully interior "
        "point, and a sparse stretch of an irregular axis reaches less than a regular one of the same median "
        "spacing.",
        smoothing.min_support, fixed(best, 3)));
}

}  // namespace torvex
