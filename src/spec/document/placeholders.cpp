/*
 * Replaces `param`, `slot` and `undefined` tags in a document, in passes that each call rewritten
 * with their own callback. A run refuses what stays open, where a check leaves a hole. In these
 * passes parse reads the body, value_of takes the given value before the default, and fitted
 * refuses numbers that are not finite and applies the declared type. Two marks travel inside
 * values as objects with one key: one for a number that is not finite, one for a text given to a
 * slot, which stays until with_plain_words takes it off.
 */
#include "spec/document/placeholders.h"

#include <algorithm>
#include <cmath>

#include "base/fields.h"
#include "base/text.h"
#include "spec/document/yaml.h"

namespace torvex {
namespace {

// What stands for a text that a slot was given.
constexpr std::string_view kWord = "__torvex_word__";
constexpr std::string_view kNotFinite = "__torvex_not_finite__";  // no author writes this key

// The number within a parameter that is not finite, or null.
const std::string* not_finite_in(const Json& value) {
    // The lambda writes each result into `found`, so any_of stops at the first hit with its text
    // still held there, and a search without a hit leaves null.
    const std::string* found = value[kNotFinite].text();
    const auto look = [&](const Json& part) { return (found = not_finite_in(part)) != nullptr; };
    if (!found && value.list()) (void)std::ranges::any_of(*value.list(), look);
    if (!found && value.object())
        (void)std::ranges::any_of(*value.object(), look, &Json::Object::value_type::second);
    return found;
}

struct Placeholder {
    std::string_view tag;  // "param" or "slot"
    std::string key;
    // Points into the body, so a Placeholder must not outlive the value it was parsed from. A null
    // pointer means that there is no `default` at all, which differs from `default: null`.
    const Json* fallback = nullptr;  // the body's `default`, which may be null itself
    std::optional<ParamType> declared;
};

Result<Placeholder> parse(std::string_view tag, const Json& body) {
    if (body.text()) return Placeholder{tag, *body.text(), nullptr, {}};
    if (!body.object()) return refuse(fill("`{}` expects a key name or a `{ key: NAME }` object", tag));
    if (!body["key"].text()) return refuse(fill("`{}` needs a string `key`", tag));

    Placeholder placeholder{tag, *body["key"].text(), nullptr, {}};
    for (const auto& [key, value] : *body.object()) {
        if (key == "default") {
            placeholder.fallback = &value;
        } else if (key != "key" && key != "type") {
            // A misspelt `defalt` is refused here. If it were passed over, the placeholder would
            // merely seem to have no default.
            return refuse(
                fill("`{}` `{}` has an unknown key `{}` — a placeholder body takes `key`, `default` and `type`",
                     tag, placeholder.key, key));
        }
    }
    Result<std::optional<ParamType>> declared = parse_declaration(body["type"]);
    if (!declared) return within(fill("`{}` `{}` ", tag, placeholder.key), std::move(declared));
    placeholder.declared = *declared;
    return placeholder;
}

// A value as the placeholder takes it.
Replacement fitted(const Placeholder& placeholder, const Json& value) {
    // Comes before the early return below: without a declared type the mark would otherwise pass
    // as an ordinary object.
    if (const std::string* number = not_finite_in(value)) {
        return refuse(fill("parameter `{}` is {}, which no document can hold", placeholder.key, *number));
    }
    // Null passes whatever type is declared, so `default: null` works beside `type: integer`.
    if (value.is_null() || !placeholder.declared) return value;
    Result<Json> fitting = coerced(*placeholder.declared, value);
    const std::string_view noun = placeholder.tag == "param" ? "parameter" : placeholder.tag;
    if (!fitting) return within(fill("{} `{}` ", noun, placeholder.key), std::move(fitting));
    return std::move(*fitting);
}

// The given value or the default, or nothing.
Replacement value_of(const Placeholder& placeholder, const Params& params) {
    const auto given = params.find(placeholder.key);
    // A given null counts as given: the default is used only where the key is absent from
    // `params`. The default then goes through the same checks as a given value.
    if (given != params.end()) return fitted(placeholder, given->second);
    if (placeholder.fallback) return fitted(placeholder, *placeholder.fallback);
    return std::nullopt;
}

// A placeholder that an importing document gives in place of a value. It takes on the type that the imported one
// declares.
std::optional<Json> handed_on(const Placeholder& placeholder, const Json& value) {
    const auto* tag = sole_member(value);
    const bool is_placeholder = tag && (tag->first == "param" || tag->first == "slot");
    if (!is_placeholder) return {};
    if (!placeholder.declared) return value;
    // With `integer` declared, a given `{param: FAST}` becomes `{param: {key: FAST, type:
    // integer}}`. A type that the outer placeholder states itself is overwritten.
    Json::Object body = tag->second.object() ? *tag->second.object() : Json::Object{{"key", tag->second}};
    body.insert_or_assign("type", type_name(*placeholder.declared));
    return Json::Object{{tag->first, std::move(body)}};
}

}  // namespace

std::string params_in_python(std::string_view key) {
    return "in Python: `params={\"" + std::string(key) + "\": …}`";
}

Json number_param(double number) {
    if (std::isfinite(number)) return number;
    // The mark holds the number as a text, which not_finite_in finds later at any depth of a
    // parameter.
    return Json::Object{{std::string(kNotFinite), plain(number)}};
}

std::string shown_param(const Json& value) {
    const std::string* number = not_finite_in(value);
    // A list that holds such a number is shown as that number alone, because the search yields the
    // first one and not the value around it.
    return number ? *number : value.write();
}

std::optional<double> number_in(const Json& value) {
    double number = 0.0;
    return load(value, number, Reading::document) ? std::optional(number) : std::nullopt;
}

Result<Json> bind_params(const Json& document, const Params& params) {
    return rewritten(document, [&](std::string_view name, const Json& body, const Place&) -> Replacement {
        if (name == "undefined") {
            return refuse(
                "`!undefined` is a check-time placeholder — `torvex check` accepts it so the rest of the "
                "document can be validated, but a value has to be supplied before the spec can run");
        }
        if (name != "param") return std::nullopt;
        const Result<Placeholder> placeholder = parse("param", body);
        if (!placeholder) return std::unexpected(placeholder.error());
        Replacement value = value_of(*placeholder, params);
        // The first test is for a refusal, the second for a value. A null Json is still a value,
        // so `default: null` returns here and is not reported as unset.
        if (!value || *value) return value;
        return std::unexpected(
            Refusal(fill("parameter `{}` is not set (pass `--params {}=…` or add a `default`)",
                         placeholder->key, placeholder->key))
                .noting(params_in_python(placeholder->key)));
    });
}

Result<Json> bind_params_for_check(const Json& document, const Params& params, Holes& holes) {
    std::size_t letters = 0;
    return rewritten(document, [&](std::string_view name, const Json& body, const Place& place) -> Replacement {
        if (name == "undefined") {
            const std::string path = place.path();
            // The sum runs over the whole document and is tested before the hole is made. Each
            // path repeats the keys above it, so long keys over many `!undefined` could add up to
            // far more text than the document has.
            if ((letters += path.size()) > kMostLetters)
                return refuse(fill("the places of `!undefined` take more than {} letters", kMostLetters));
            return holes.leave_open(Origin::undefined, path);
        }
        if (name != "param") return std::nullopt;
        const Result<Placeholder> placeholder = parse("param", body);
        if (!placeholder) return std::unexpected(placeholder.error());
        Replacement value = value_of(*placeholder, params);
        if (!value || *value) return value;
        return holes.leave_open(Origin::param, placeholder->key, placeholder->declared);
    });
}

Replacement given_value(const Json& body, const Params& params) {
    const Result<Placeholder> placeholder = parse("param", body);
    if (!placeholder) return std::nullopt;  // the outer document reports it
    const auto given = params.find(placeholder->key);
    if (given == params.end()) return std::nullopt;
    // Tried before fitted, which would hold the placeholder object itself against the declared
    // type instead of passing it on with that type.
    if (auto open = handed_on(*placeholder, given->second)) return open;
    return fitted(*placeholder, given->second);
}

Result<Json> fill_slots(const Json& tree, const Params& values) {
    return rewritten(tree, [&](std::string_view name, const Json& body, const Place&) -> Replacement {
        if (name != "slot") return std::nullopt;
        const Result<Placeholder> placeholder = parse(name, body);
        if (!placeholder) return std::unexpected(placeholder.error());
        Replacement value = value_of(*placeholder, values);
        if (!value) return value;
        if (!*value) {
            return refuse(
                fill("slot `{}` was not supplied by the driver (add a `default:` to make it optional)",
                     placeholder->key));
        }
        // Only a text that comes from `values` is marked. One from the default stays bare, so
        // `default: max` may still be read as an expression, while a given `max` is wrapped under
        // kWord.
        const bool is_word = (*value)->text() && values.contains(placeholder->key);
        return is_word ? Json(Json::Object{{std::string(kWord), std::move(**value)}}) : std::move(**value);
    });
}

Json open_slots(const Json& tree) {
    // The result is read unchecked, which holds only as long as this callback never refuses.
    return *rewritten(tree, [](std::string_view name, const Json& body, const Place&) -> Replacement {
        if (name != "slot") return std::nullopt;
        const std::string* key = body.text() ? body.text() : body["key"].text();
        // A body without a text for its key still gives a hole, named `slot` after the tag.
        return hole(Origin::slot, key ? *key : name);
    });
}

const Json* word_in(const Json& value) {
    const auto* tag = sole_member(value);
    // The result points into `value` and lasts no longer than it does.
    return tag && tag->first == kWord ? &tag->second : nullptr;
}
Json with_plain_words(const Json& tree) {
    return *rewritten(tree, [](std::string_view name, const Json& body, const Place&) -> Replacement {
        // Puts the text itself back in the place of the marked object. This callback must not
        // refuse either, as its result is read unchecked.
        return name == kWord ? std::optional(body) : std::nullopt;
    });
}

}  // namespace torvex
