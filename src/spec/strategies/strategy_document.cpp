#include "spec/strategies/strategy_document.h"

#include <algorithm>

#include "base/text.h"
#include "spec/document/root.h"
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
    return StrategyDocument(kind, std::move(*fields), picked_symbols(*document));
}

std::set<std::string> StrategyDocument::trades() const { return picked_symbols(roots_of(*fields_)); }

Result<std::unique_ptr<Strategy>> StrategyDocument::build(const SchemaPtr& columns, double equity) const {
    return build_strategy(*fields_, {.schema = columns}, equity);
}

}  // namespace torvex
