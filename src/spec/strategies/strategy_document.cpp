#include "spec/strategies/strategy_document.h"

#include "base/text.h"
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/reader.h"

namespace torvex {

Result<StrategyDocument> StrategyDocument::read(const Json& loaded, DocumentKind kind, const Params& params) {
    const std::string place = fill("parsing {} strategy: ", kind_name(kind));
    Result<Json> document = bind_params(with_default_roots(loaded, kind), params);
    if (!document) return within("loading strategy: ", std::move(document));
    Result<RecordPtr> fields = Reader().strategy(*document, kind);
    if (!fields) return within(place, std::move(fields));
    return StrategyDocument(kind, std::move(*fields), picked_symbols(*document));
}

std::set<std::string> StrategyDocument::trades() const { return traded_symbols(*fields_); }

Status StrategyDocument::check_bars(std::span<const Snapshot> bars) const {
    std::set<std::string> missing = trades(), carried;
    for (auto bar = bars.begin(); bar != bars.end() && !missing.empty(); ++bar) {
        for (const Snapshot::Entry& entry : bar->entries()) {
            if (entry.symbol && carried.insert(entry.symbol->str()).second) missing.erase(entry.symbol->str());
        }
    }
    if (missing.empty()) return {};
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
    Result<Joint<Book>> book = book_over(equity);
    if (!book) return std::unexpected(std::move(book.error()));
    return build_strategy(*fields_, {.schema = columns, .book = std::move(*book)});
}

SchemaPtr columns_of(std::span<const Snapshot> bars) {
    for (const Snapshot& bar : bars) {
        for (const Snapshot::Entry& entry : bar.entries()) {
            if (entry.atom.overlays) return entry.atom.overlays->schema();
        }
    }
    return Schema::empty();
}

}  // namespace torvex
