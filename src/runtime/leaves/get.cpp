#include "runtime/leaves/get.h"

namespace torvex {

Result<std::size_t> resolve(const Schema& schema, std::string_view key, OverlayType expected) {
    const auto index = schema.index_of(key);
    if (!index) return refuse(fill("unknown overlay key: {}", key));
    const OverlayType actual = schema.columns()[*index].type;
    if (actual == expected) return *index;
    return refuse(fill("overlay column {} has type {}, expected {}", quoted(key), type_name(actual),
                       type_name(expected)));
}

}  // namespace torvex
