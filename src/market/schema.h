// The overlay columns of a series: typed extra values that stand beside the prices of each bar.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace torvex {

enum class OverlayType : std::uint8_t { Real, Bool, Str };

std::string_view type_name(OverlayType type);

// An immutable list of columns with unique keys, held through a shared pointer. There is one schema for each
// list of columns, so that readers know theirs by its address on every bar.
class Schema {
public:
    struct Column {
        std::string key;
        OverlayType type;
        bool is_mixed = false;  // found with another type as well
        auto operator<=>(const Column&) const = default;
    };

    static std::shared_ptr<const Schema> empty();

    const std::vector<Column>& columns() const { return columns_; }
    std::size_t size() const { return columns_.size(); }
    std::optional<std::size_t> index_of(std::string_view key) const;
    std::optional<OverlayType> type_of(std::size_t index) const;
    std::optional<OverlayType> type_of_key(std::string_view key) const;

private:
    friend class SchemaBuilder;
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };

    std::vector<Column> columns_;
    std::unordered_map<std::string, std::size_t, Hash, std::equal_to<>> index_;
};

using SchemaPtr = std::shared_ptr<const Schema>;

// Collects columns and freezes them into a schema.
class SchemaBuilder {
public:
    // The position of the column, which keeps it when the key comes again. Registering a key with another type
    // is an InvariantFailure and changes nothing.
    std::size_t add_typed(std::string_view key, OverlayType type);

    // The same for a column that was found in data, where a key may come with several types: the first counts.
    std::size_t add_found(std::string_view key, OverlayType type);

    std::size_t size() const { return open_.size(); }
    SchemaPtr finish() &&;

private:
    Schema open_;
};

}  // namespace torvex
