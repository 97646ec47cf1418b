#include "market/schema.h"

#include <map>
#include <mutex>

#include "base/error.h"
#include "base/process.h"
#include "base/text.h"

namespace torvex {

std::string_view type_name(OverlayType type) {
    static constexpr std::string_view names[] = {"Real", "Bool", "Str"};
    return names[static_cast<std::size_t>(type)];
}

SchemaPtr Schema::empty() { return SchemaBuilder().finish(); }

std::optional<std::size_t> Schema::index_of(std::string_view key) const {
    const auto found = index_.find(key);
    return found == index_.end() ? std::nullopt : std::optional(found->second);
}

std::optional<OverlayType> Schema::type_of(std::size_t index) const {
    return index < columns_.size() ? std::optional(columns_[index].type) : std::nullopt;
}

std::optional<OverlayType> Schema::type_of_key(std::string_view key) const {
    const auto index = index_of(key);
    return index ? type_of(*index) : std::nullopt;
}

std::size_t SchemaBuilder::add_typed(std::string_view key, OverlayType type) {
    if (const auto index = open_.index_of(key)) {
        const OverlayType registered = open_.columns_[*index].type;
        if (registered == type) return *index;
        fail_equality(fill("column {} was already registered as {}; cannot re-register as {}", in_quotes(key),
                           type_name(registered), type_name(type)),
                      type_name(registered), type_name(type));
    }
    open_.columns_.push_back({std::string(key), type});
    open_.index_.emplace(key, open_.columns_.size() - 1);
    return open_.columns_.size() - 1;
}

std::size_t SchemaBuilder::add_found(std::string_view key, OverlayType type) {
    const auto index = open_.index_of(key);
    if (!index || open_.columns_[*index].type == type) return add_typed(key, type);
    open_.columns_[*index].is_mixed = true;
    return *index;
}

SchemaPtr SchemaBuilder::finish() && {
    static std::mutex lock;
    static auto& living = *new std::map<std::vector<Schema::Column>, std::weak_ptr<const Schema>>;
    const NoFork whole;
    const std::lock_guard guard(lock);
    std::erase_if(living, [](const auto& schema) { return schema.second.expired(); });
    std::weak_ptr<const Schema>& known = living[open_.columns_];
    SchemaPtr schema = known.lock();
    if (!schema) known = schema = std::make_shared<const Schema>(std::move(open_));
    return schema;
}

}  // namespace torvex
