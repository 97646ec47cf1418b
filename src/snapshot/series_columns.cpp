#include "snapshot/series_columns.h"

#include <algorithm>

#include "base/fields.h"

namespace torvex {
namespace {

constexpr OverlayType kTypes[] = {OverlayType::Real, OverlayType::Bool, OverlayType::Str};

// In an order that the bars have no say in.
SchemaPtr joined(std::vector<SchemaPtr> schemas) {
    if (schemas.size() == 1) return schemas.front();
    std::ranges::sort(schemas, {}, &Schema::columns);
    SchemaBuilder all;
    for (const SchemaPtr& schema : schemas) {
        for (const Schema::Column& column : schema->columns()) all.add_found(column.key, column.type);
    }
    return std::move(all).finish();
}

}  // namespace

SchemaPtr SeriesColumns::of(const SeriesSet& series) const {
    const auto is_read = [&](const Selector& tags) {
        if (series.is_none() || !tags.symbol) return true;
        return series.reads(*tags.symbol) && !series.passes_over({tags.symbol, tags.stream, {}});
    };
    std::vector<SchemaPtr> schemas;
    for (const auto& [tags, columns] : known_) {
        if (is_read(tags) && std::ranges::find(schemas, columns) == schemas.end()) schemas.push_back(columns);
    }
    return joined(std::move(schemas));
}

Json SeriesColumns::save() const {
    std::set<std::array<std::optional<std::string>, 4>> saved;
    for (const auto& [tags, columns] : known_) {
        const auto symbol = tags.symbol ? std::optional(tags.symbol->str()) : std::nullopt;
        const auto stream = tags.stream ? std::optional(tags.stream->str()) : std::nullopt;
        for (const auto& [key, type, is_mixed] : columns->columns()) {
            saved.insert({key, std::string(type_name(type)), symbol, stream});
        }
    }
    return torvex::save(std::vector(saved.begin(), saved.end()));
}

void SeriesColumns::add_saved(const Json& saved) {
    if (!saved.list()) return;
    for (const Json& column : *saved.list()) {
        const auto text = [&](std::size_t part) {
            const Json::List* parts = column.list();
            return parts && part < parts->size() ? (*parts)[part].text() : nullptr;
        };
        const std::string *key = text(0), *name = text(1), *symbol = text(2), *stream = text(3);
        const auto type =
            std::ranges::find_if(kTypes, [&](auto type) { return name && *name == type_name(type); });
        if (!key || type == std::end(kTypes)) continue;
        Selector tags;
        if (symbol) tags.symbol.emplace(*symbol);
        if (stream) tags.stream.emplace(*stream);
        SchemaBuilder one;
        one.add_typed(*key, *type);
        add(std::move(tags), std::move(one).finish());
    }
}

}  // namespace torvex
