#include "market/overlay.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/text.h"

namespace torvex {

OverlayInfo::OverlayInfo(SchemaPtr schema, std::vector<OverlayCell> values)
    : schema_(std::move(schema)), values_(std::make_shared<const std::vector<OverlayCell>>(std::move(values))) {
    if (values_->size() != schema_->size()) {
        fail_equality(
            fill("overlay values length ({}) must match schema length ({})", values_->size(), schema_->size()),
            shown(values_->size()), shown(schema_->size()));
    }
    for (std::size_t i = 0; i < values_->size(); ++i) {
        const OverlayCell& cell = (*values_)[i];
        const OverlayType declared = schema_->columns()[i].type;
        if (!cell || type_of(*cell) == declared) continue;
        const std::string_view found = type_name(type_of(*cell));
        fail_equality(
            fill("overlay value at index {} has type {}, schema declared {}", i, found, type_name(declared)),
            type_name(declared), found);
    }
}

const OverlayValue* OverlayInfo::get(std::size_t index) const {
    return index < values_->size() && (*values_)[index] ? &*(*values_)[index] : nullptr;
}

const OverlayValue* OverlayInfo::get_by_key(std::string_view key) const {
    const auto index = schema_->index_of(key);
    return index ? get(*index) : nullptr;
}

bool OverlayInfo::is_blank() const {
    return std::ranges::all_of(*values_, [](const OverlayCell& cell) {
        const double* real = cell ? std::get_if<double>(&*cell) : nullptr;
        return !cell || (real && std::isnan(*real));
    });
}

}  // namespace torvex
