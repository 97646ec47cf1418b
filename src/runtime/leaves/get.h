// The leaves that read one overlay column of an atom. An atom without that column, or with a column of that name
// but of another type, gives nothing.
#pragma once

#include "runtime/operator.h"

namespace torvex {

// The position of a column that must have the expected type.
Result<std::size_t> resolve(const Schema& schema, std::string_view key, OverlayType expected);

template <class T>
struct Get {
    using Step = T(Atom);
    static constexpr bool saves_value = false;
    static constexpr std::uint8_t reads_more = kReadsColumns;
    std::string key;
    SchemaPtr only = {};  // where it is given, atoms with other schemas give nothing

    // Where the column was last: mostly all bars have one schema.
    SchemaPtr schema = {};
    std::size_t index = 0;

    std::optional<T> push(const Atom& atom) {
        if (!atom.overlays) return {};
        if (atom.overlays->schema() != schema) {
            schema = atom.overlays->schema();
            const auto found = only && schema != only ? std::nullopt : schema->index_of(key);
            index = found.value_or(schema->size());
        }
        const OverlayValue* cell = atom.overlays->get(index);
        const T* value = cell ? std::get_if<T>(cell) : nullptr;
        if (!value) return {};
        if constexpr (std::is_same_v<T, double>) {
            if (!std::isfinite(*value)) return {};
        }
        return *value;
    }
    static constexpr auto fields() { return std::tuple{parameter("key", &Get::key)}; }
};

using GetReal = Get<double>;
using GetBool = Get<bool>;
using GetStr = Get<SharedText>;

using AnyGet = std::variant<GetReal, GetBool, GetStr>;  // in the order of OverlayType
AnyGet reader_of(const Schema::Column& column, SchemaPtr only = {});

}  // namespace torvex
