// One value for saved states, documents and reports: null, boolean, unsigned, signed, real, text, list or
// object with sorted keys. 3 and 3.0 are different values. Subtrees are immutable and shared, so copying is
// free. A real that is not finite has no JSON form and becomes null.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"

namespace torvex {

class Json {
public:
    using List = std::vector<Json>;
    using Object = std::map<std::string, Json, std::less<>>;

    Json() = default;
    Json(std::nullptr_t) {}
    Json(double value);
    Json(std::same_as<bool> auto value) : value_(value) {}
    Json(std::unsigned_integral auto value) requires(!std::same_as<decltype(value), bool>)
        : value_(std::uint64_t{value}) {}
    Json(std::signed_integral auto value) {
        if (value < 0) {
            value_ = std::int64_t{value};
        } else {
            value_ = static_cast<std::uint64_t>(value);
        }
    }
    Json(std::string text) : value_(std::make_shared<const std::string>(std::move(text))) {}
    Json(std::string_view text) : Json(std::string(text)) {}
    Json(const char* text) : Json(std::string(text)) {}
    Json(List list) : value_(std::make_shared<const List>(std::move(list))) {}
    Json(Object object) : value_(std::make_shared<const Object>(std::move(object))) {}

    bool is_null() const { return std::holds_alternative<std::monostate>(value_); }
    const bool* boolean() const { return std::get_if<bool>(&value_); }
    const std::uint64_t* unsigned_integer() const { return std::get_if<std::uint64_t>(&value_); }
    const std::int64_t* negative_integer() const { return std::get_if<std::int64_t>(&value_); }
    const double* real() const { return std::get_if<double>(&value_); }
    const std::string* text() const { return shared<std::string>(); }
    const List* list() const { return shared<List>(); }
    const Object* object() const { return shared<Object>(); }

    // The member of an object; null where this is no object or has no such key.
    const Json& operator[](std::string_view key) const;

    // The same value, with none of its parts shared: threads that copy parts of one tree would all count on it.
    Json unshared() const;

    // Compact JSON text with sorted keys.
    std::string write() const;

    friend bool operator==(const Json& left, const Json& right);

private:
    template <class T>
    const T* shared() const {
        const auto* pointer = std::get_if<std::shared_ptr<const T>>(&value_);
        return pointer ? pointer->get() : nullptr;
    }

    std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::shared_ptr<const std::string>,
                 std::shared_ptr<const List>, std::shared_ptr<const Object>>
        value_;
};

// Reads a JSON text. Repeated keys and a nesting too deep to walk are refused.
Result<Json> parse_json(std::string_view text);

}  // namespace torvex
