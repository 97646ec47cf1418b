/*
 * Walks a value from the outside in, asks a callback about objects with one key and puts its
 * answers in their place. The `changed` functions call each other and return nothing where no part
 * changed, so a list or an object is copied only at its first change. A refusal stops the walk and
 * gathers keys and indices on its way out.
 */
#include "spec/document/rewrite.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {
namespace {

Replacement changed(const Json& value, const Replace& replace, const Place& place);

Replacement changed_list(const Json::List& items, const Replace& replace, const Place& place) {
    std::optional<Json::List> copy;
    for (std::size_t i = 0; i < items.size(); ++i) {
        // The Place is a temporary that points to the one outside it, so a callback may use it
        // only until it returns.
        Replacement item = changed(items[i], replace, {&place, {}, i, place.depth + 1});
        if (!item) return within_key(fill("[{}]", i), std::move(item));
        if (!*item) continue;
        if (!copy) copy = items;
        (*copy)[i] = std::move(**item);
    }
    return copy ? std::optional<Json>(std::move(*copy)) : std::nullopt;
}

Replacement changed_object(const Json::Object& members, const Replace& replace, const Place& place) {
    std::optional<Json::Object> copy;
    for (const auto& [key, value] : members) {
        Replacement member = changed(value, replace, {&place, key, 0, place.depth + 1});
        if (!member) return within_key(key, std::move(member));
        if (!*member) continue;
        if (!copy) copy = members;
        copy->find(key)->second = std::move(**member);
    }
    return copy ? std::optional<Json>(std::move(*copy)) : std::nullopt;
}

Replacement changed(const Json& value, const Replace& replace, const Place& place) {
    if (const Json::List* items = value.list()) return changed_list(*items, replace, place);
    if (const auto* tag = sole_member(value)) {
        Replacement replacement = replace(tag->first, tag->second, place);
        // A refusal or a replacement ends here, so what was put in place is not walked. Without an
        // answer the object is searched like any other.
        if (!replacement || *replacement) return replacement;
    }
    if (const Json::Object* members = value.object()) return changed_object(*members, replace, place);
    return std::nullopt;
}

}  // namespace

const Json::Object::value_type* sole_member(const Json& value) {
    const Json::Object* members = value.object();
    return members && members->size() == 1 ? &*members->begin() : nullptr;
}

bool mentions_tag(const Json& value, std::string_view name) {
    const auto mentions = [&](const Json& part) { return mentions_tag(part, name); };
    if (value.list()) return std::ranges::any_of(*value.list(), mentions);
    return value.object() && std::ranges::any_of(*value.object(), [&](const auto& member) {
               const std::string_view key = member.first;
               // Leading `!` are dropped, so the key `!import` matches `import`. For a key of
               // nothing but `!` the search gives npos, which min turns into the size, because
               // substr would throw.
               return key.substr(std::min(key.find_first_not_of('!'), key.size())) == name ||
                      mentions(member.second);
           });
}

std::string Place::path() const {
    if (!outer) return "";
    // A key that was never set has a null data pointer and means a list index. An empty key of an
    // object has a pointer and stays a key.
    const std::string before = outer->path(), own = key.data() ? std::string(key) : fill("[{}]", index);
    return before.empty() ? own : before + "." + own;
}

Result<Json> rewritten(const Json& value, const Replace& replace, const Place& place) {
    Replacement replacement = changed(value, replace, place);
    if (!replacement) return std::unexpected(replacement.error());
    return *replacement ? std::move(**replacement) : value;
}

}  // namespace torvex
