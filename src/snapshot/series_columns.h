// The overlay columns of a market: each series has its own, so that a rule goes by those of what it reads.
#pragma once

#include <set>
#include <tuple>

#include "snapshot/series.h"

namespace torvex {

class SeriesColumns {
public:
    SeriesColumns() = default;
    explicit SeriesColumns(SchemaPtr all) { add({}, std::move(all)); }  // whatever the series

    // Entries with these tags have such columns. Those without a tag may be anybody's.
    void add(Selector tags, SchemaPtr columns) { known_.insert({std::move(tags), std::move(columns)}); }

    // All that the entries of some series have; of every series, where none is named.
    SchemaPtr of(const SeriesSet& series = {}) const;

    Json save() const;
    void add_saved(const Json& saved);  // older states don't tell whose columns they are

private:
    struct Known {
        Selector tags;
        SchemaPtr columns;

        auto key() const {
            return std::tuple(tags.symbol, tags.stream ? std::string_view(tags.stream->str()) : "",
                              columns.get());
        }
        bool operator<(const Known& other) const { return key() < other.key(); }
    };

    std::set<Known> known_;
};

using ColumnsPtr = std::shared_ptr<const SeriesColumns>;

}  // namespace torvex
