#include "runtime/leaves/get.h"

namespace torvex {

Result<std::size_t> resolve(const Schema& schema, std::string_view key, OverlayType expected) {
    const auto index = schema.index_of(key);
    if (!index) return refuse(fill("unknown overlay key: {}", key));
    const OverlayType actual = schema.columns()[*index].type;
    if (actual == expected) return *index;
    return refuse(fill("overlay column {} has type {}, expected {}", in_quotes(key), type_name(actual),
                       type_name(expected)));
}

AnyGet reader_of(const Schema::Column& column, SchemaPtr only) {
    if (column.type == OverlayType::Real) return GetReal{column.key, std::move(only)};
    if (column.type == OverlayType::Bool) return GetBool{column.key, std::move(only)};
    return GetStr{column.key, std::move(only)};
}

}  // namespace torvex
