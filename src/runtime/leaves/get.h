// The leaves that read one overlay column of an atom. An atom whose overlays have another schema, or no cell in
// the column, gives nothing.
#pragma once

#include "runtime/operator.h"

namespace torvex {

// The position of a column that must have the expected type.
Result<std::size_t> resolve(const Schema& schema, std::string_view key, OverlayType expected);

template <class T>
struct Get {
    using Step = T(Atom);
    static constexpr bool saves_value = false;
    SchemaPtr schema;
    std::uint64_t index;

    std::optional<T> push(const Atom& atom) const {
        if (!atom.overlays || atom.overlays->schema() != schema) return {};
        const OverlayValue* cell = atom.overlays->get(index);
        const T* value = cell ? std::get_if<T>(cell) : nullptr;
        if (!value) return {};
        if constexpr (std::is_same_v<T, double>) {
            if (!std::isfinite(*value)) return {};
        }
        return *value;
    }
    static constexpr auto fields() { return std::tuple{parameter("index", &Get::index)}; }
};

using GetReal = Get<double>;
using GetBool = Get<bool>;
using GetStr = Get<SharedText>;

}  // namespace torvex
