// The extra columns of the bars that tests feed.
#pragma once

#include "market/schema.h"

namespace torvex {

// schema_of({{"rate", OverlayType::Real}, {"calm", OverlayType::Bool}})
inline SchemaPtr schema_of(std::initializer_list<Schema::Column> columns) {
    SchemaBuilder builder;
    for (const Schema::Column& column : columns) builder.add_typed(column.key, column.type);
    return std::move(builder).finish();
}

}  // namespace torvex
