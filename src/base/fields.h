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
#include <string>
#include <tuple>
#include <utility>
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
concept JsonScalar = std::constructible_from<Json, T> && !std::same_as<T, Json::List>;
template <JsonScalar T>
Json save(const T& value) {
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
std::string invalid_value(const Json& found, std::string_view expected);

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
