#include "base/fields.h"

#include "base/text.h"

namespace torvex {
namespace {

// What a reader found, as its messages name it.
std::string described(const Json& found) {
    if (const auto* boolean = found.boolean()) return fill("boolean `{}`", *boolean ? "true" : "false");
    if (const auto* integer = found.unsigned_integer()) return fill("integer `{}`", *integer);
    if (const auto* negative = found.negative_integer()) return fill("integer `{}`", *negative);
    if (const auto* real = found.real()) {
        const std::string digits = plain(*real);
        return fill("floating point `{}`", digits.contains('.') ? digits : digits + ".0");
    }
    if (const auto* text = found.text()) return fill("string {}", in_quotes(*text));
    if (found.list()) return "sequence";
    return found.object() ? "map" : "null";
}

// Whether a text stands for a real that has no JSON form, which is then the value.
bool is_unusual(std::string_view text, double& value) {
    using Limits = std::numeric_limits<double>;
    for (const double unusual : {Limits::quiet_NaN(), Limits::infinity(), -Limits::infinity()}) {
        if (text == plain(unusual)) return value = unusual, true;
    }
    return false;
}

}  // namespace

std::string invalid_type(const Json& found, std::string_view expected) {
    return fill("invalid type: {}, expected {}", described(found), expected);
}
std::string invalid_length(std::size_t found, std::string_view expected) {
    return fill("invalid length {}, expected {}", found, expected);
}
std::string invalid_value(const Json& found, std::string_view expected) {
    return fill("invalid value: {}, expected {}", described(found), expected);
}

Json save(double value) { return std::isfinite(value) ? Json(value) : Json(plain(value)); }

Status load(const Json& saved, double& value, Reading how) {
    if (const auto* real = saved.real()) {
        value = *real;
    } else if (const auto* integer = saved.unsigned_integer()) {
        value = static_cast<double>(*integer);
    } else if (const auto* negative = saved.negative_integer()) {
        value = static_cast<double>(*negative);
    } else if (saved.text() && how != Reading::document && is_unusual(*saved.text(), value)) {
        return {};
    } else if (saved.is_null() && how == Reading::gappy_state) {
        value = std::numeric_limits<double>::quiet_NaN();
    } else {
        return refuse(invalid_type(saved, "f64"));
    }
    return {};
}

Status load_count(const Json& saved, std::uint64_t& value, std::string_view expected) {
    if (saved.negative_integer()) return refuse(invalid_value(saved, expected));
    if (!saved.unsigned_integer()) return refuse(invalid_type(saved, expected));
    value = *saved.unsigned_integer();
    return {};
}
Status load(const Json& saved, std::uint64_t& value, Reading) { return load_count(saved, value, "usize"); }

Status load(const Json& saved, std::int64_t& value, Reading) {
    if (const auto* negative = saved.negative_integer()) return value = *negative, Status{};
    if (!saved.unsigned_integer()) return refuse(invalid_type(saved, "i64"));
    if (*saved.unsigned_integer() > std::numeric_limits<std::int64_t>::max())
        return refuse(invalid_value(saved, "i64"));
    value = static_cast<std::int64_t>(*saved.unsigned_integer());
    return {};
}

Status load(const Json& saved, bool& value, Reading) {
    if (!saved.boolean()) return refuse(invalid_type(saved, "a boolean"));
    value = *saved.boolean();
    return {};
}

Status load(const Json& saved, std::string& value, Reading) {
    if (!saved.text()) return refuse(invalid_type(saved, "a string"));
    value = *saved.text();
    return {};
}

Status expect_tuple(const Json& saved, std::size_t count) {
    const std::string expected = fill("a tuple of size {}", count);
    const Json::List* list = saved.list();
    if (!list) return refuse(invalid_type(saved, expected));
    if (list->size() < count) return refuse(invalid_length(list->size(), expected));
    if (list->size() > count) return refuse(invalid_length(list->size(), "fewer elements in array"));
    return {};
}

Status expect_state_object(const Json& saved) {
    if (saved.object()) return {};
    return refuse(fill("expected a state object, got {}", saved.write()));
}

std::unexpected<Refusal> within_field(std::string_view name, Status&& failed) {
    return within(fill("field `{}`: ", name), std::move(failed));
}
std::unexpected<Refusal> within_child(std::string_view name, Status&& failed) {
    return within(fill("field `{}` > ", name), std::move(failed));
}

std::unexpected<Refusal> within_part(std::string_view name, FieldKind kind, Status&& failed) {
    if (kind == FieldKind::bare_part) return std::unexpected(std::move(failed.error()));
    const bool has_trail = kind == FieldKind::part || kind == FieldKind::part_as_built;
    return within(fill(has_trail ? "{} > " : "{}: ", name), std::move(failed));
}

std::string changed_parameter(std::string_view name, const Json& saved, const Json& configured) {
    return fill(
        "field `{}`: state was saved with {} but this run is configured with {} — resuming continues the "
        "same strategy, so the document must not have changed",
        name, saved.write(), configured.write());
}

}  // namespace torvex
