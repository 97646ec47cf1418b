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
    added,  // an optional that older states do not have: neither written nor missed where it has no value
    part,   // a value with a trail of its own; what is not saved is handed null
    part_as_built,  // the same, but what is not saved stays as it was built, and what is not there is not saved
    bare_part,      // the same again, and it reports as if it were the whole
};

// What is being read, down to the last value in it.
enum class Reading : std::uint8_t {
    state,
    gappy_state,  // within a field of that kind
    document,     // what people write: a key that nobody knows is a mistake, and refused
};

template <class T, class M, FieldKind of_kind>
struct SavedField {
    static constexpr FieldKind kind = of_kind;
    const char* name;
    M T::*member;
};

// Every loader says which kinds it knows: a field of any other does not compile there.
template <class Field, FieldKind... kinds>
concept FieldAmong = ((Field::kind == kinds) || ...);

// Each kind of field is written as a function: state("sum", &Ema::sum).
template <FieldKind kind>
struct FieldOf {
    template <class T, class M>
    constexpr SavedField<T, M, kind> operator()(const char* name, M T::*member) const {
        return {name, member};
    }
};
inline constexpr FieldOf<FieldKind::state> state;
inline constexpr FieldOf<FieldKind::gappy_state> gappy_state;
inline constexpr FieldOf<FieldKind::defaulted> defaulted;
inline constexpr FieldOf<FieldKind::parameter> parameter;
inline constexpr FieldOf<FieldKind::added> added;
inline constexpr FieldOf<FieldKind::part> part;
inline constexpr FieldOf<FieldKind::part_as_built> part_as_built;
inline constexpr FieldOf<FieldKind::bare_part> bare_part;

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
// A real that is not finite is saved as a text: null would say that there is none.
Json save(double value);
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

// Calls write(name, saved) for each field that is written.
template <Described T>
void each_saved(const T& value, auto write) {
    (void)each_field<T>([&](const auto& field) -> Status {
        const auto& member = value.*field.member;
        if constexpr (requires { member.has_value(); }) {
            const bool may_lack = field.kind == FieldKind::added || field.kind == FieldKind::part_as_built;
            if (may_lack && !member) return {};
        }
        write(field.name, save(member));
        return {};
    });
}

// Adds the fields of a value to an object.
template <Described T>
void save_fields(const T& value, Json::Object& object) {
    each_saved(value, [&](const char* name, Json saved) { object.emplace(name, std::move(saved)); });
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

Status load(const Json& saved, double& value, Reading how = Reading::state);
Status load(const Json& saved, std::uint64_t& value, Reading how = Reading::state);
Status load(const Json& saved, std::int64_t& value, Reading how = Reading::state);
Status load(const Json& saved, bool& value, Reading how = Reading::state);
Status load(const Json& saved, std::string& value, Reading how = Reading::state);
inline Status load(const Json& saved, Json& value, Reading = Reading::state) { return value = saved, Status{}; }

template <class T>
requires requires(T& value, const Json& saved) { value.load(saved); }
Status load(const Json& saved, T& value, Reading = Reading::state) { return value.load(saved); }
template <Described T>
Status load(const Json& saved, T& value, Reading = Reading::state);
template <class T, std::size_t count>
Status load(const Json& saved, std::array<T, count>& items, Reading how = Reading::state);

template <class T>
Status load(const Json& saved, std::optional<T>& value, Reading how = Reading::state) {
    if (saved.is_null()) return value.reset(), Status{};
    T present{};
    if (Status status = load(saved, present, how); !status) return status;
    value = std::move(present);
    return {};
}
template <class T>
Status load(const Json& saved, std::vector<T>& items, Reading how = Reading::state) {
    const Json::List* list = saved.list();
    if (!list) return refuse(invalid_type(saved, "a sequence"));
    std::vector<T> read(list->size());
    for (std::size_t i = 0; i < list->size(); ++i) {
        if (Status status = load((*list)[i], read[i], how); !status) return status;
    }
    items = std::move(read);
    return {};
}
template <class T>
Status load(const Json& saved, std::shared_ptr<const T>& value, Reading how = Reading::state) {
    T read{};
    if (Status status = load(saved, read, how); !status) return status;
    value = std::make_shared<const T>(std::move(read));
    return {};
}
template <class Map>
requires requires { typename Map::mapped_type; }
Status load(const Json& saved, Map& items, Reading how = Reading::state) {
    const Json::Object* object = saved.object();
    if (!object) return refuse(invalid_type(saved, "a map"));
    Map read;
    for (const auto& [key, value] : *object) {
        typename Map::mapped_type item{};
        if (Status status = load(value, item, how); !status) return status;
        read.emplace(key, std::move(item));
    }
    items = std::move(read);
    return {};
}

// A list of exactly `count` items.
Status expect_tuple(const Json& saved, std::size_t count);

template <class T, std::size_t count>
Status load(const Json& saved, std::array<T, count>& items, Reading how) {
    if (Status status = expect_tuple(saved, count); !status) return status;
    for (std::size_t i = 0; i < count; ++i) {
        if (Status status = load((*saved.list())[i], items[i], how); !status) return status;
    }
    return {};
}

// A state that is no object has nothing to load from.
Status expect_state_object(const Json& saved);

// The failure of a field or of a child, as the value that holds it reports it. Not inline, for a chain loads
// its children by recursion, and the texts made here would widen every frame.
std::unexpected<Refusal> within_field(std::string_view name, Status&& failed);
std::unexpected<Refusal> within_child(std::string_view name, Status&& failed);
std::unexpected<Refusal> within_part(std::string_view name, FieldKind kind, Status&& failed);

std::string changed_parameter(std::string_view name, const Json& saved, const Json& configured);

inline bool is_written(const Json& saved, std::string_view name) {
    return saved.object() && saved.object()->contains(name);
}

// A parameter must be what it was, if it was saved.
template <class T>
Status check_parameter(std::string_view name, const Json& saved, const T& value) {
    const Json configured = save(value);
    if (saved.is_null() || saved == configured) return {};
    return refuse(changed_parameter(name, saved, configured));
}

// Loads the state of a running value: parameters are compared where they were saved, state is replaced, an
// absent key reads as null and unknown keys are ignored. What was loaded before a refusal stays loaded.
template <Described T>
Status load_fields(const Json& saved, T& value) {
    using enum FieldKind;
    return each_field<T>([&](const FieldAmong<state, gappy_state, parameter> auto& field) -> Status {
        const Json& found = saved[field.name];
        if (field.kind == FieldKind::parameter) return check_parameter(field.name, found, value.*field.member);
        // A null reads as NaN only where it was written.
        const bool is_gappy = field.kind == FieldKind::gappy_state && is_written(saved, field.name);
        Status status = load(found, value.*field.member, is_gappy ? Reading::gappy_state : Reading::state);
        if (!status) return within_field(field.name, std::move(status));
        return {};
    });
}

// The same for a value made of others, which report under their name alone: "long > ...", and "bars_seen: ..."
// for a plain value.
template <Described T>
Status load_parts(const Json& saved, T& value) {
    using enum FieldKind;
    return each_field<T>([&]<class Field>(const Field& field)
                             -> Status requires FieldAmong<Field, state, part, part_as_built, bare_part,
                                                           parameter> {
        const Json& found = saved[field.name];
        if constexpr (Field::kind == FieldKind::parameter) {
            return check_parameter(field.name, found, value.*field.member);
        } else {
            const bool may_stay = field.kind == part_as_built || field.kind == bare_part;
            if (may_stay && !is_written(saved, field.name)) return {};
            Status status = load(found, value.*field.member);
            if (!status) return within_part(field.name, field.kind, std::move(status));
            return {};
        }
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
    (void)each_field<T>([&]<class Field>(const Field& field) -> Status {
        if constexpr (Field::kind != FieldKind::parameter) clear(value.*field.member);
        return {};
    });
}

}  // namespace torvex
