#include "spec/language/kinds/kinds.h"

#include "base/text.h"

namespace torvex {
namespace {

// In the order of DocumentKind.
constexpr const StrategyRow* kKinds[5] = {&kSingleRow};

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
    return refuse("only single-asset documents and presets can be read");
}

BuiltStrategy build_strategy(const Record& document, BuildContext context, double equity) {
    if (!(equity > 0.0)) {
        return refuse(fill("initial equity must be strictly positive, but the account reports {}", equity));
    }
    const std::shared_ptr<std::size_t> count = joined_count(context);
    try {
        return row_of(document).build(document, std::move(context), equity);
    } catch (const std::bad_alloc&) {
        return refuse("there is not enough memory for its windows");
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

}  // namespace torvex
