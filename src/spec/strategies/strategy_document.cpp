#include "spec/strategies/strategy_document.h"

#include <algorithm>

#include "base/text.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/reader.h"

namespace torvex {

Result<StrategyDocument> StrategyDocument::read(const Json& loaded, DocumentKind kind, const Params& params) {
    const std::string place = fill("parsing {} strategy: ", kind_name(kind));
    Result<Json> document = bind_params(with_default_roots(loaded, kind), params);
    if (!document) return within("loading strategy: ", std::move(document));
    if (Status status = expect_some(loaded, kind); !status) return within(place, std::move(status));
    Result<RecordPtr> fields = Reader().strategy(*document, kind);
    if (!fields) return within(place, std::move(fields));
    return StrategyDocument(kind, std::move(*fields), std::move(*document));
}

std::set<std::string> StrategyDocument::trades() const { return traded_symbols(*fields_); }

Result<std::unique_ptr<Strategy>> StrategyDocument::build(const ColumnsPtr& columns, double equity,
                                                          const KnownAhead& known) const {
    Result<Joint<Book>> book = book_over(equity);
    if (!book) return std::unexpected(std::move(book.error()));
    return build_strategy(*fields_, {.columns = columns, .book = std::move(*book), .known = known});
}

}  // namespace torvex
