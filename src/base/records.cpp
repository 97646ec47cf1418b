/*
 * Words the refusals for unknown names and turns a saved form into an index and its content.
 * load_variant takes the name from the bare text or the single key and finds it in the caller's
 * list; the header's loaders then fill the form at that index.
 */
#include "base/records.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {

std::string unknown_name(std::string_view what, std::string_view name,
                         std::span<const std::string_view> known) {
    const bool pair = known.size() == 2;
    // The pattern has the outer backquotes, the separators the inner ones: two names read "`a` or
    // `b`", three "one of `a`, `b`, `c`".
    return fill("unknown {} `{}`, expected {}`{}`", what, name, known.size() > 2 ? "one of " : "",
                joined(known, pair ? "` or `" : "`, `"));
}

Result<Variant> load_variant(const Json& saved, std::span<const std::string_view> names) {
    const Json::Object* object = saved.object();
    if (!object && !saved.text()) return refuse(invalid_type(saved, "string or map"));
    if (object && object->size() != 1) return refuse(invalid_value(saved, "map with a single key"));
    const std::string& name = object ? object->begin()->first : *saved.text();

    const auto known = std::ranges::find(names, name);
    if (known == names.end()) return refuse(unknown_name("variant", name, names));
    const auto index = static_cast<std::size_t>(known - names.begin());
    // The content points into `saved`, which must outlive the Variant.
    return Variant{index, object ? &object->begin()->second : nullptr};
}

std::unexpected<Refusal> refuse_bare_name(std::string_view expected) {
    return refuse(fill("invalid type: unit variant, expected {}", expected));
}

}  // namespace torvex
