#include "spec/language/kinds/kinds.h"

#include "base/text.h"
#include "spec/document/root.h"

namespace torvex {
namespace {

// In the order of DocumentKind.
constexpr const StrategyRow* kKinds[5] = {&kSingleRow, &kPairsRow, &kBasketRow, &kMultiRow};

const StrategyRow& row_of(const Record& document) {
    const auto has_fields = [&](const StrategyRow& row) { return &row.fields == &document.row(); };
    for (const StrategyRow* row : kKinds) {
        if (row && has_fields(*row)) return *row;
    }
    return *std::ranges::find_if(preset_rows(), has_fields);
}

}  // namespace

Result<const StrategyRow*> row_of(DocumentKind kind) {
    if (const StrategyRow* row = kKinds[static_cast<std::size_t>(kind)]) return row;
    return refuse("portfolios cannot be read");
}

BuiltStrategy build_strategy(const Record& document, BuildContext context) {
    const double equity = context.book->equity();
    if (!(equity > 0.0)) {
        return refuse(fill("initial equity must be strictly positive, but the account reports {}", equity));
    }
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
    for (std::size_t i = 0; i < document.values().size(); ++i) {
        const bool is_root = document.fields()[i].type == FieldType::root;
        if (is_root) roots.push_back(std::get<Json>(document.values()[i]));
    }
    return roots;
}

std::set<std::string> traded_symbols(const Record& document) {
    std::set<std::string> symbols = picked_symbols(roots_of(document));
    const bool has_universe = document.is_written("universe") && document.node("universe")->tag().name == "all_of";
    if (!has_universe) return symbols;
    for (const Json& symbol : *document.node("universe")->scalar("symbols").list()) symbols.insert(*symbol.text());
    return symbols;
}

}  // namespace torvex
