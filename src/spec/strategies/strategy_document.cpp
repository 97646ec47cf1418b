#include "spec/strategies/strategy_document.h"

#include "base/text.h"
#include "spec/document/root.h"
#include "spec/language/reader.h"
#include "spec/strategies/rows.h"

namespace torvex {

Result<StrategyDocument> StrategyDocument::read(const Json& loaded, DocumentKind kind, const Params& params) {
    const std::string place = fill("parsing {} strategy: ", kind_name(kind));
    if (Status status = expect_readable(kind); !status) return within(place, std::move(status));
    Result<Json> document = bind_params(with_default_roots(loaded, kind), params);
    if (!document) return within("loading strategy: ", std::move(document));
    Result<NodePtr> fields = Reader().strategy(*document, kind);
    if (!fields) return within(place, std::move(fields));
    return StrategyDocument(kind, std::move(*fields), picked_symbols(*document));
}

std::set<std::string> StrategyDocument::trades() const { return picked_symbols(roots_of(*fields_)); }

Result<std::unique_ptr<Strategy>> StrategyDocument::build(const SchemaPtr& columns, double equity) const {
    return build_strategy(*fields_, {.schema = columns}, equity);
}

}  // namespace torvex
