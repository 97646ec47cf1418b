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

    // The columns for one series, in the state in which they were prepared: neither the handles that they came from
    // nor another series advance them, shared lines included.
    OverlayColumns for_one_series() const;

    // The atom with the new columns beside its own overlays, which must have the input's schema. A column over
    // snapshots reads one that holds this entry alone.
    Atom extend(const Snapshot::Entry& entry);

private:
    OverlayColumns() = default;

    SchemaPtr schema_;
    std::size_t inputs_ = 0;
    std::vector<Column> columns_;
};

}  // namespace torvex
