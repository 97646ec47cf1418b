#include "spec/language/kinds/kinds.h"

#include "base/text.h"
#include "spec/document/root.h"

namespace torvex {
namespace {

constexpr const StrategyRow* kKinds[] = {&kSingleRow, &kPairsRow, &kBasketRow, &kMultiRow, &kPortfolioRow};

const StrategyRow& row_of(const Record& document) {
    const auto has_fields = [&](const StrategyRow& row) { return &row.fields == &document.row(); };
    for (const StrategyRow* row : kKinds) {
        if (has_fields(*row)) return *row;
    }
    return *std::ranges::find_if(preset_rows(), has_fields);
}

// The strategies that place the orders: the children of a portfolio, or else the document's own.
std::vector<const Record*> traders_in(const Record& document) {
    if (!document.is_written("children")) return {&document};
    std::vector<const Record*> traders;
    for (const RecordPtr& child : document.records("children")) {
        traders.push_back(child->record("strategy").get());
    }
    return traders;
}

}  // namespace

std::span<const StrategyRow* const> strategy_rows() { return kKinds; }
const StrategyRow& row_of(DocumentKind kind) { return *kKinds[static_cast<std::size_t>(kind)]; }

Status expect_some(const Json& loaded, DocumentKind kind) {
    if (kind == DocumentKind::single || !loaded.is_null()) return {};
    return refuse(invalid_type(loaded, fill("struct {}", row_of(kind).fields.name)));
}

Result<Joint<Book>> book_over(double equity) {
    if (equity > 0.0) return Joint(Book(equity));
    return refuse(fill("initial equity must be strictly positive, but the account reports {}", equity));
}

BuiltStrategy build_strategy(const Record& document, BuildContext context) {
    const std::shared_ptr<std::size_t> count = joined_count(context);
    try {
        return row_of(document).build(document, std::move(context));
    } catch (const std::bad_alloc&) {
        return refuse("there is not enough memory for its windows");
    } catch (const Stopped& stop) {
        return refuse(stop.what());  // of rules that are nested too deeply
    }
}

std::vector<Json> roots_of(const Record& document) {
    std::vector<Json> roots;
    for (const Record* trader : traders_in(document)) {
        for (std::size_t i = 0; i < trader->values().size(); ++i) {
            const bool is_root = trader->fields()[i].type == FieldType::root;
            if (is_root) roots.push_back(std::get<Json>(trader->values()[i]));
        }
    }
    return roots;
}

std::set<std::string> traded_symbols(const Record& document) {
    std::set<std::string> symbols = picked_symbols(roots_of(document));
    for (const Record* trader : traders_in(document)) {
        const NodePtr universe = trader->is_written("universe") ? trader->node("universe") : nullptr;
        if (!universe || universe->tag().name != "all_of") continue;
        for (const Json& symbol : *universe->scalar("symbols").list()) symbols.insert(*symbol.text());
    }
    return symbols;
}

}  // namespace torvex
