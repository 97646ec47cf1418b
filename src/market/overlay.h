// One bar's overlay values, bound to the schema that names and types them.
#pragma once

#include <variant>

#include "market/schema.h"
#include "market/shared_text.h"

namespace torvex {

using OverlayValue = std::variant<double, bool, SharedText>;  // in the order of OverlayType
using OverlayCell = std::optional<OverlayValue>;              // a column may be absent on a bar

inline OverlayType type_of(const OverlayValue& value) { return static_cast<OverlayType>(value.index()); }

// Holds exactly one cell for each column, each of the column's type. Copies share the schema and the cells.
class OverlayInfo {
public:
    // Cells that do not fit the schema are an InvariantFailure.
    OverlayInfo(SchemaPtr schema, std::vector<OverlayCell> values);

    const SchemaPtr& schema() const { return schema_; }
    const std::vector<OverlayCell>& values() const { return *values_; }
    const OverlayValue* get(std::size_t index) const;
    const OverlayValue* get_by_key(std::string_view key) const;
    bool is_blank() const;  // no column has a value

private:
    SchemaPtr schema_;
    std::shared_ptr<const std::vector<OverlayCell>> values_;
};

}  // namespace torvex
