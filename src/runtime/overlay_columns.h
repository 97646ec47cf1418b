// New overlay columns, computed bar by bar from the series that they are added to.
#pragma once

#include "runtime/adapter.h"

namespace torvex {

// The columns of one series, each with the state that it has after the bars so far.
class OverlayColumns {
public:
    struct Column {
        std::string name;
        Adapter indicator;
    };

    // The new columns come after those of the input. One that is no scalar, or whose name is taken, is refused.
    static Result<OverlayColumns> prepare(const Schema& input, std::vector<Column> columns);

    const SchemaPtr& schema() const { return schema_; }

    // The columns for one series, made anew for it: neither the handles that they came from nor another series
    // advance them, shared lines included.
    OverlayColumns for_one_series(std::vector<Column> columns) const;

    // The atom with the new columns beside its own overlays, which must be bound to the input's schema. Columns
    // over snapshots read the given one.
    Atom extend(const Atom& atom, const Snapshot& snapshot);

private:
    OverlayColumns() = default;

    SchemaPtr schema_;
    std::size_t inputs_ = 0;
    std::vector<Column> columns_;
};

}  // namespace torvex
