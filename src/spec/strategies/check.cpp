#include "spec/strategies/check.h"

#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/reader.h"

namespace torvex {
namespace {

// A symbol that a document leaves out may still be named by whoever runs it.
bool names_its_series(const Json& root) {
    return !root.is_null() && (!root["pick"].object() || root["pick"]["symbol"].text());
}

// Whether a strategy can be built from the document without knowing the run. What stands in for a placeholder
// does for that.
bool can_be_built(const Json& document, const Record& fields, const Holes& holes) {
    return holes.leave_enough_to_build() && !mentions_tag(document, "get") &&
           std::ranges::all_of(roots_of(fields), names_its_series);
}

// Whether it could. What is refused for the sake of a stand-in alone is no fault.
Result<bool> builds(const Record& fields) {
    bool refused_a_stand_in = false;
    const BuiltStrategy strategy = build_strategy(
        fields, {.book = Joint<Book>(Book(100'000.0)), .refused_a_stand_in = &refused_a_stand_in});
    if (strategy) return !refused_a_stand_in;
    return std::unexpected(strategy.error().with_tags_below());
}

}  // namespace

Result<DocumentCheck> check_document(const Json& loaded, DocumentKind kind, const Params& params) {
    DocumentCheck check{kind, {}, {}, false};
    const Result<Json> document = bind_params_for_check(with_default_roots(loaded, kind), params, check.holes);
    if (!document) return std::unexpected(document.error());
    check.reads = picked_symbols(*document);

    if (Status status = expect_some(loaded, kind); !status) return std::unexpected(std::move(status.error()));
    const Result<RecordPtr> fields = Reader(&check.holes).strategy(*document, kind);
    if (!fields) return std::unexpected(fields.error());
    if (Status status = check.holes.refuse_contradictions(); !status)
        return std::unexpected(std::move(status.error()));
    if (!can_be_built(*document, **fields, check.holes)) return check;
    const Result<bool> is_built = builds(**fields);
    if (!is_built) return std::unexpected(is_built.error());
    check.is_built = *is_built;
    return check;
}

}  // namespace torvex
