#include "spec/document/placeholders.h"

#include "base/text.h"

namespace torvex {
namespace {

struct Placeholder {
    std::string key;
    const Json* fallback = nullptr;  // the body's `default`, which may be null itself
    std::optional<ParamType> declared;
};

Result<Placeholder> parse(const Json& body) {
    if (body.text()) return Placeholder{*body.text(), nullptr, {}};
    if (!body.object()) return refuse("`param` expects a key name or a `{ key: NAME }` object");
    if (!body["key"].text()) return refuse("`param` needs a string `key`");

    Placeholder placeholder{*body["key"].text(), nullptr, {}};
    for (const auto& [key, value] : *body.object()) {
        if (key == "default") {
            placeholder.fallback = &value;
        } else if (key != "key" && key != "type") {
            return refuse(fill(
                "`param` `{}` has an unknown key `{}` — a placeholder body takes `key`, `default` and `type`",
                placeholder.key, key));
        }
    }
    Result<std::optional<ParamType>> declared = parse_declaration(body["type"]);
    if (!declared) return within(fill("`param` `{}` ", placeholder.key), std::move(declared));
    placeholder.declared = *declared;
    return placeholder;
}

// A value as the placeholder takes it.
Replacement fitted(const Placeholder& placeholder, const Json& value) {
    if (value.is_null() || !placeholder.declared) return value;
    Result<Json> fitting = coerced(*placeholder.declared, value);
    if (!fitting) return within(fill("parameter `{}` ", placeholder.key), std::move(fitting));
    return std::move(*fitting);
}

// The given value or the default, or nothing.
Replacement value_of(const Placeholder& placeholder, const Params& params) {
    const auto given = params.find(placeholder.key);
    if (given != params.end()) return fitted(placeholder, given->second);
    if (placeholder.fallback) return fitted(placeholder, *placeholder.fallback);
    return std::nullopt;
}

}  // namespace

Result<Json> bind_params(const Json& document, const Params& params) {
    return rewritten(document, [&](std::string_view name, const Json& body, const Place&) -> Replacement {
        if (name == "undefined") {
            return refuse(
                "`!undefined` is a check-time placeholder — `torvex check` accepts it so the rest of the "
                "document can be validated, but a value has to be supplied before the spec can run");
        }
        if (name != "param") return std::nullopt;
        const Result<Placeholder> placeholder = parse(body);
        if (!placeholder) return std::unexpected(placeholder.error());
        Replacement value = value_of(*placeholder, params);
        if (!value || *value) return value;
        return refuse(fill("parameter `{}` is not set (pass `--params {}=…` or add a `default`)",
                           placeholder->key, placeholder->key));
    });
}

Result<Json> bind_params_for_check(const Json& document, const Params& params, Holes& holes) {
    return rewritten(document, [&](std::string_view name, const Json& body, const Place& place) -> Replacement {
        if (name == "undefined") return holes.leave_open(Origin::undefined, place.path());
        if (name != "param") return std::nullopt;
        const Result<Placeholder> placeholder = parse(body);
        if (!placeholder) return std::unexpected(placeholder.error());
        Replacement value = value_of(*placeholder, params);
        if (!value || *value) return value;
        return holes.leave_open(Origin::param, placeholder->key, placeholder->declared);
    });
}

Replacement given_value(const Json& body, const Params& params) {
    const Result<Placeholder> placeholder = parse(body);
    if (!placeholder) return std::nullopt;  // the outer document reports it
    const auto given = params.find(placeholder->key);
    if (given == params.end()) return std::nullopt;
    return fitted(*placeholder, given->second);
}

}  // namespace torvex
