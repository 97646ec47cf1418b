#include "spec/overlays.h"

#include "base/text.h"
#include "spec/language/builder.h"
#include "spec/language/reader.h"

namespace torvex {
namespace {

std::unexpected<Refusal> within_column(std::string_view name, std::string_view origin, auto&& failed) {
    return std::unexpected(
        std::move(failed.error()).within_key(name).within(fill("overlay {} in {}: ", in_quotes(name), origin)));
}

}  // namespace

Result<OverlayDocument> OverlayDocument::read(const Json& document, std::string_view origin) {
    if (!document.object()) {
        return refuse(fill("overlay {} must be a mapping of column names to source expressions", origin));
    }
    OverlayDocument overlays;
    overlays.origin_ = origin;
    for (const auto& [name, written] : *document.object()) {
        if (name.empty()) return refuse(fill("overlay {}: empty column name", origin));
        Result<NodePtr> expression = Reader().expression(written);
        if (!expression) return within_column(name, origin, std::move(expression));
        overlays.columns_.emplace_back(name, std::move(*expression));
    }
    return overlays;
}

Result<std::vector<OverlayColumns::Column>> OverlayDocument::build(const SchemaPtr& schema,
                                                                   const Json& root) const {
    const auto known = std::make_shared<const SeriesColumns>(schema);
    std::vector<OverlayColumns::Column> columns;
    for (const auto& [name, expression] : columns_) {
        Result<AnyChain> chain = Builder({.columns = known, .root = root}).expression(*expression);
        if (!chain) return within_column(name, origin_, std::move(chain));
        columns.push_back({name, Adapter(std::move(*chain))});
    }
    return columns;
}

}  // namespace torvex
