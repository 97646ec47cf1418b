// The passes over a document's value all do the same: they put other values in the place of some objects that
// have a single key, such as {param: FAST} or {import: trend.yml}.
#pragma once

#include <functional>
#include <optional>

#include "base/json.h"

namespace torvex {

// The name and the body of an object with a single key, as every tag is one; null for any other value.
const Json::Object::value_type* sole_member(const Json& value);

// Whether a tag of this name stands anywhere in a value.
bool mentions_tag(const Json& value, std::string_view name);

// Where a value stands in its document.
struct Place {
    const Place* outer = nullptr;  // null for the whole
    std::string_view key;          // in an object, or else
    std::size_t index = 0;         // in a list
    std::size_t depth = 0;

    std::string path() const;  // long.enter.gt.[0]
};

// What stands in the place of a tag from now on, or nothing where it stays.
using Replacement = Result<std::optional<Json>>;
using Replace = std::function<Replacement(std::string_view name, const Json& body, const Place& place)>;

// Asks for every object with a single key, from the outside in, and does not look into what was put in place.
// Parts in which nothing changes are shared with the old value.
Result<Json> rewritten(const Json& value, const Replace& replace, const Place& place = {});

}  // namespace torvex
