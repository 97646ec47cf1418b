// Values that are read whole, out of saved states or out of documents that people write.
//
// A record is an object with every field, or a list of the fields in their order. Its type names itself in
// messages: static constexpr const char* name = "struct Candle". Optional fields may be missing from an object.
// Nothing changes when a record is refused.
//
// An unknown key is ignored in a saved state, so that an older version can read a newer one. In a document that
// people write it is a mistake, and refused, however deep it stands.
#pragma once

#include <span>
#include <variant>

#include "base/fields.h"

namespace torvex {

std::string unknown_name(std::string_view what, std::string_view name, std::span<const std::string_view> known);

template <class T>
concept Tagged = requires {
    T::tag;
};

template <class Field>
concept RecordField =
    FieldAmong<Field, FieldKind::state, FieldKind::gappy_state, FieldKind::defaulted, FieldKind::added>;

Status load_field(const Json& saved, auto& read, const RecordField auto& field, Reading whole) {
    return load(saved, read.*field.member, field.kind == FieldKind::gappy_state ? Reading::gappy_state : whole);
}

// What a record lacks is as it is in a new one.
template <Described T>
Status leave_out(T& read, const auto& field) {
    read.*field.member = T{}.*field.member;
    return {};
}

template <Described T>
Status load_list(const Json::List& list, T& read, Reading how = Reading::state) {
    constexpr std::size_t most = field_names<T>().size();
    std::size_t position = 0, count = 0;
    (void)each_field<T>(
        [&](const auto& field) -> Status { return count += field.kind != FieldKind::added, Status(); });
    Status status = each_field<T>([&](const auto& field) -> Status {
        if (position < list.size()) return load_field(list[position++], read, field, how);
        if (field.kind == FieldKind::defaulted || field.kind == FieldKind::added) return leave_out(read, field);
        return refuse(invalid_length(position, fill("{} with {} elements", T::name, count)));
    });
    if (status && list.size() > most) return refuse(invalid_length(list.size(), "fewer elements in array"));
    return status;
}

// A bad value is reported before a missing one: the values in the order of their keys, then what is missing in
// the order of the fields.
template <Described T>
Status load_object(const Json::Object& object, T& read, Reading how) {
    for (const auto& [key, value] : object) {
        bool known = false;
        Status status = each_field<T>([&](const auto& field) -> Status {
            if (key != field.name) return {};
            known = true;
            return load_field(value, read, field, how);
        });
        if (!status) return status;
        if (how == Reading::document && !known) return refuse(unknown_name("field", key, field_names<T>()));
    }
    return each_field<T>([&](const auto& field) -> Status {
        constexpr bool optional = requires { (read.*field.member).has_value(); };
        if (object.contains(field.name)) return {};
        if (optional || field.kind == FieldKind::defaulted) return leave_out(read, field);
        return refuse(fill("missing field `{}`", field.name));
    });
}

template <Described T>
Status load(const Json& saved, T& value, Reading how) {
    if (!saved.list() && !saved.object()) return refuse(invalid_type(saved, T::name));
    T read = value;
    Status status =
        saved.list() ? load_list(*saved.list(), read, how) : load_object(*saved.object(), read, how);
    if (status) value = std::move(read);
    return status;
}

// --- variants ---------------------------------------------------------------------------------------------

// One of several named forms: the bare name, or an object with the name as its only key.
struct Variant {
    std::size_t index;    // of the name
    const Json* content;  // null for a bare name
};
Result<Variant> load_variant(const Json& saved, std::span<const std::string_view> names);

// The refusal of a bare name where the form has content.
std::unexpected<Refusal> refuse_bare_name(std::string_view expected);

// A std::variant of tagged forms, which belongs to documents, reads as the form whose tag is written. The
// form's fields, if it has any, stand in an object: "none", {"fixed": {"amount": 1}}.
template <Tagged... Forms>
constexpr auto form_tags(const std::variant<Forms...>&) {
    return std::array<std::string_view, sizeof...(Forms)>{Forms::tag...};
}
template <Tagged Form>
Status load_form(const Json* content, Form& form) {
    if constexpr (Described<Form>) {
        if (!content) return refuse_bare_name("struct variant");
        if (!content->object()) return refuse(invalid_type(*content, "struct variant"));
        return load_object(*content->object(), form, Reading::document);
    } else {
        if (!content || content->is_null()) return {};
        return refuse(invalid_type(*content, "unit"));
    }
}
template <Tagged... Forms>
Status load(const Json& saved, std::variant<Forms...>& value, Reading = Reading::state) {
    const Result<Variant> written = load_variant(saved, form_tags(value));
    if (!written) return std::unexpected(written.error());

    Status status;
    std::size_t index = 0;
    const auto load_if_written = [&]<class Form>(Form form) {
        if (index++ != written->index) return;
        status = load_form(written->content, form);
        if (status) value = std::move(form);
    };
    (load_if_written(Forms{}), ...);
    return status;
}

}  // namespace torvex
