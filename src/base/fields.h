// Saved states are written, read, checked and cleared from one list of fields for each type:
//
//     static constexpr auto fields() {
//         return std::tuple{parameter("period", &Ema::period), state("sum", &Ema::sum)};
//     }
//
// A parameter is configuration: it is saved beside the state it gives meaning to, and compared when the state
// comes back. A member that has its own saved form offers save(), load(json) and clear() instead of a list.
#pragma once

#include <array>
#include <cmath>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <tuple>
#include <utility>
#include <variant>
#include <vector>

#include "base/json.h"
#include "base/text.h"

namespace torvex {

enum class FieldKind {
    state,
    gappy_state,  // reals whose NaN and infinities were written as null; null reads back as NaN
    defaulted,    // may be left out, and is then what it is in a new value
    parameter,
};

template <class T, class M>
struct SavedField {
    const char* name;
    M T::*member;
    FieldKind kind;
};
template <class T, class M>
constexpr SavedField<T, M> state(const char* name, M T::*member) {
    return {name, member, FieldKind::state};
}
template <class T, class M>
constexpr SavedField<T, M> gappy_state(const char* name, M T::*member) {
    return {name, member, FieldKind::gappy_state};
}
template <class T, class M>
constexpr SavedField<T, M> defaulted(const char* name, M T::*member) {
    return {name, member, FieldKind::defaulted};
}
template <class T, class M>
constexpr SavedField<T, M> parameter(const char* name, M T::*member) {
    return {name, member, FieldKind::parameter};
}

template <class T>
concept Described = requires {
    T::fields();
};

template <Described T>
constexpr auto field_names() {
    return std::apply([](const auto&... field) { return std::array{std::string_view(field.name)...}; },
                      T::fields());
}

// Calls visit(field) for each field in order, and stops at the first refusal.
template <class Visit, class... Fields>
Status each_field(const std::tuple<Fields...>& fields, Visit visit) {
    Status status;
    std::apply([&](const auto&... field) { (void)((status = visit(field)).has_value() && ...); }, fields);
    return status;
}
template <Described T>
Status each_field(auto visit) {
    return each_field(T::fields(), visit);
}

// --- saving -----------------------------------------------------------------------------------------------

template <class T>
requires std::constructible_from<Json, T> &&(!std::same_as<T, Json::List>)Json save(const T& value) {
    return Json(value);
}
template <class T>
requires requires(const T& value) { value.save(); }
Json save(const T& value) { return value.save(); }
template <Described T>
Json save(const T& value);
template <class T, std::size_t count>
Json save(const std::array<T, count>& items);
template <class T>
Json save(const std::optional<T>& value) {
    return value ? save(*value) : Json();
}
template <class T>
Json save_items(const T& items) {
    Json::List list;
    for (const auto& item : items) list.push_back(save(item));
    return list;
}
template <class T>
Json save(const std::vector<T>& items) {
    return save_items(items);
}
template <class T, std::size_t count>
Json save(const std::array<T, count>& items) {
    return save_items(items);
}

// Adds the fields of a value to an object.
template <Described T>
void save_fields(const T& value, Json::Object& object) {
    (void)each_field<T>([&](const auto& field) -> Status {
        object.emplace(field.name, save(value.*field.member));
        return {};
    });
}
template <Described T>
Json save(const T& value) {
    Json::Object object;
    save_fields(value, object);
    return object;
}

// --- loading ----------------------------------------------------------------------------------------------

std::string invalid_type(const Json& found, std::string_view expected);
std::string invalid_length(std::size_t found, std::string_view expected);
std::string unknown_name(std::string_view what, std::string_view name, std::span<const std::string_view> known);

// A whole number; `expected` names it in messages.
Status load_count(const Json& saved, std::uint64_t& value, std::string_view expected);

Status load(const Json& saved, double& value, FieldKind kind = FieldKind::state);
Status load(const Json& saved, std::uint64_t& value, FieldKind kind = FieldKind::state);
Status load(const Json& saved, std::int64_t& value, FieldKind kind = FieldKind::state);
Status load(const Json& saved, bool& value, FieldKind kind = FieldKind::state);
Status load(const Json& saved, std::string& value, FieldKind kind = FieldKind::state);
inline Status load(const Json& saved, Json& value, FieldKind = FieldKind::state) {
    return value = saved, Status{};
}

template <class T>
requires requires(T& value, const Json& saved) { value.load(saved); }
Status load(const Json& saved, T& value, FieldKind = FieldKind::state) { return value.load(saved); }
template <Described T>
Status load(const Json& saved, T& value, FieldKind = FieldKind::state);
template <class T, std::size_t count>
Status load(const Json& saved, std::array<T, count>& items, FieldKind kind = FieldKind::state);

template <class T>
Status load(const Json& saved, std::optional<T>& value, FieldKind kind = FieldKind::state) {
    if (saved.is_null()) return value.reset(), Status{};
    T present{};
    if (Status status = load(saved, present, kind); !status) return status;
    value = std::move(present);
    return {};
}
template <class T>
Status load(const Json& saved, std::vector<T>& items, FieldKind kind = FieldKind::state) {
    const Json::List* list = saved.list();
    if (!list) return refuse(invalid_type(saved, "a sequence"));
    std::vector<T> read(list->size());
    for (std::size_t i = 0; i < list->size(); ++i) {
        if (Status status = load((*list)[i], read[i], kind); !status) return status;
    }
    items = std::move(read);
    return {};
}
template <class T>
Status load(const Json& saved, std::shared_ptr<const T>& value, FieldKind kind = FieldKind::state) {
    T read{};
    if (Status status = load(saved, read, kind); !status) return status;
    value = std::make_shared<const T>(std::move(read));
    return {};
}
template <class Map>
requires requires { typename Map::mapped_type; }
Status load(const Json& saved, Map& items, FieldKind kind = FieldKind::state) {
    const Json::Object* object = saved.object();
    if (!object) return refuse(invalid_type(saved, "a map"));
    Map read;
    for (const auto& [key, value] : *object) {
        typename Map::mapped_type item{};
        if (Status status = load(value, item, kind); !status) return status;
        read.emplace(key, std::move(item));
    }
    items = std::move(read);
    return {};
}

// A list of exactly `count` items.
Status expect_tuple(const Json& saved, std::size_t count);

template <class T, std::size_t count>
Status load(const Json& saved, std::array<T, count>& items, FieldKind kind) {
    if (Status status = expect_tuple(saved, count); !status) return status;
    for (std::size_t i = 0; i < count; ++i) {
        if (Status status = load((*saved.list())[i], items[i], kind); !status) return status;
    }
    return {};
}

// A state that is no object has nothing to load from.
Status expect_state_object(const Json& saved);

// The failure of a field or of a child, as the value that holds it reports it. Not inline, for a chain loads its
// children by recursion, and the texts made here would widen every frame.
std::unexpected<Refusal> within_field(std::string_view name, Status&& failed);
std::unexpected<Refusal> within_child(std::string_view name, Status&& failed);

std::string changed_parameter(std::string_view name, const Json& saved, const Json& configured);

// Loads the state of a running value: parameters are compared where they were saved, state is replaced, an
// absent key reads as null and unknown keys are ignored. What was loaded before a refusal stays loaded.
template <Described T>
Status load_fields(const Json& saved, T& value) {
    return each_field<T>([&](const auto& field) -> Status {
        const Json& found = saved[field.name];
        if (field.kind == FieldKind::parameter) {
            const Json configured = save(value.*field.member);
            if (found.is_null() || found == configured) return {};
            return refuse(changed_parameter(field.name, found, configured));
        }
        // A null reads as NaN only where it was written.
        const bool is_written = saved.object() && saved.object()->contains(field.name);
        Status status = load(found, value.*field.member, is_written ? field.kind : FieldKind::state);
        if (!status) return within_field(field.name, std::move(status));
        return {};
    });
}

// --- records ----------------------------------------------------------------------------------------------

// A record is a value that is read whole: an object with every field, or a list of the fields in their order.
// Its type names itself in messages: static constexpr const char* name = "struct Candle". Optional fields may
// be missing from an object. Nothing changes when a record is refused.
//
// An unknown key is ignored, so that an older version can read a newer state. In a document that people write it
// is a mistake, and refused: the records of documents say static constexpr bool closed = true.
template <class T>
concept Tagged = requires {
    T::tag;
};
template <class T>
concept Closed = Tagged<T> || requires {
    T::closed;
};

// What a record lacks is as it is in a new one.
template <Described T>
Status leave_out(T& read, const auto& field) {
    read.*field.member = T{}.*field.member;
    return {};
}

template <Described T>
Status load_list(const Json::List& list, T& read) {
    constexpr std::size_t count = field_names<T>().size();
    std::size_t position = 0;
    Status status = each_field<T>([&](const auto& field) -> Status {
        if (position < list.size()) return load(list[position++], read.*field.member, field.kind);
        if (field.kind == FieldKind::defaulted) return leave_out(read, field);
        return refuse(invalid_length(position, fill("{} with {} elements", T::name, count)));
    });
    if (status && list.size() > count) return refuse(invalid_length(list.size(), "fewer elements in array"));
    return status;
}

// A bad value is reported before a missing one: the values in the order of their keys, then what is missing in
// the order of the fields.
template <Described T>
Status load_object(const Json::Object& object, T& read) {
    for (const auto& [key, value] : object) {
        bool known = false;
        Status status = each_field<T>([&](const auto& field) -> Status {
            if (key != field.name) return {};
            known = true;
            return load(value, read.*field.member, field.kind);
        });
        if (!status) return status;
        if (Closed<T> && !known) return refuse(unknown_name("field", key, field_names<T>()));
    }
    return each_field<T>([&](const auto& field) -> Status {
        constexpr bool optional = requires { (read.*field.member).has_value(); };
        if (object.contains(field.name)) return {};
        if (optional || field.kind == FieldKind::defaulted) return leave_out(read, field);
        return refuse(fill("missing field `{}`", field.name));
    });
}

template <Described T>
Status load(const Json& saved, T& value, FieldKind) {
    if (!saved.list() && !saved.object()) return refuse(invalid_type(saved, T::name));
    T read = value;
    Status status = saved.list() ? load_list(*saved.list(), read) : load_object(*saved.object(), read);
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

// A std::variant of tagged forms, which belongs to documents, reads as the form whose tag is written. The form's
// fields, if it has any, stand in an object: "none", {"fixed": {"amount": 1}}.
template <Tagged... Forms>
constexpr auto form_tags(const std::variant<Forms...>&) {
    return std::array<std::string_view, sizeof...(Forms)>{Forms::tag...};
}
template <Tagged Form>
Status load_form(const Json* content, Form& form) {
    if constexpr (Described<Form>) {
        if (!content) return refuse_bare_name("struct variant");
        if (!content->object()) return refuse(invalid_type(*content, "struct variant"));
        return load_object(*content->object(), form);
    } else {
        if (!content || content->is_null()) return {};
        return refuse(invalid_type(*content, "unit"));
    }
}
template <Tagged... Forms>
Status load(const Json& saved, std::variant<Forms...>& value, FieldKind = FieldKind::state) {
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

// --- clearing ---------------------------------------------------------------------------------------------

template <class T>
void clear(T& value) {
    if constexpr (requires { value.clear(); }) {
        value.clear();
    } else {
        value = T{};
    }
}
// Returns every state field to what it was when the value was built; parameters stay.
template <Described T>
void clear_fields(T& value) {
    (void)each_field<T>([&](const auto& field) -> Status {
        if (field.kind != FieldKind::parameter) clear(value.*field.member);
        return {};
    });
}

}  // namespace torvex
