#include "spec/strategies/strategy_document.h"

#include <algorithm>

#include "base/text.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/reader.h"

namespace torvex {

Result<StrategyDocument> StrategyDocument::read(const Json& loaded, DocumentKind kind, const Params& params) {
    const std::string place = fill("parsing {} strategy: ", kind_name(kind));
    if (auto row = row_of(kind); !row) return within(place, std::move(row));
    Result<Json> document = bind_params(with_default_roots(loaded, kind), params);
    if (!document) return within("loading strategy: ", std::move(document));
    Result<RecordPtr> fields = Reader().strategy(*document, kind);
    if (!fields) return within(place, std::move(fields));
    return StrategyDocument(kind, std::move(*fields), *document);
}

std::set<std::string> StrategyDocument::trades() const { return picked_symbols(roots_of(*fields_)); }

Status StrategyDocument::check_bars(std::span<const Snapshot> bars) const {
    std::set<std::string> missing = trades(), carried;
    for (auto bar = bars.begin(); bar != bars.end() && !missing.empty(); ++bar) {
        for (const Snapshot::Entry& entry : bar->entries()) {
            if (entry.symbol && carried.insert(entry.symbol->str()).second) missing.erase(entry.symbol->str());
        }
    }
    if (missing.empty()) return expect_series(series_, bars);
    const auto listed = [](const auto& symbols) { return "`" + joined(symbols, "`, `") + "`"; };
    const bool is_one = missing.size() == 1;
    return refuse(fill(
        "the document trades {} {}, which {} not in the input at all — the stream carries {}.\n\n"
        "Nothing would ever resolve for {}, so the run would report a full set of metrics over zero fills "
        "rather than an error. Check for a typo or a case mismatch against the series you passed, and note the "
        "match is exact.\n\n"
        "A symbol that is merely absent from *some* bars — a shorter history, a delisting, a holiday — is fine "
        "and does not reach this: the strategy reads `None` on those bars and does not advance.",
        is_one ? "symbol" : "symbols", listed(missing), is_one ? "is" : "are",
        carried.empty() ? "no symbols at all" : listed(carried), listed(missing)));
}

Result<std::unique_ptr<Strategy>> StrategyDocument::build(const SchemaPtr& columns, double equity) const {
    return build_strategy(*fields_, {.schema = columns}, equity);
}

SchemaPtr columns_of(std::span<const Snapshot> bars) {
    std::vector<SchemaPtr> schemas;
    for (const Snapshot& bar : bars) {
        for (const Snapshot::Entry& entry : bar.entries()) {
            if (!entry.atom.overlays) continue;
            const SchemaPtr& schema = entry.atom.overlays->schema();
            if (std::ranges::find(schemas, schema) == schemas.end()) schemas.push_back(schema);
        }
    }
    if (schemas.size() == 1) return schemas.front();
    std::ranges::sort(schemas, {}, &Schema::columns);
    SchemaBuilder all;
    for (const SchemaPtr& schema : schemas) {
        for (const Schema::Column& column : schema->columns()) all.add_found(column.key, column.type);
    }
    return std::move(all).finish();
}

}  // namespace torvex
