#include "spec/strategies/rows.h"

#include "base/text.h"
#include "spec/document/rewrite.h"
#include "spec/document/root.h"
#include "spec/language/reader.h"
#include "strategies/shadow_run.h"

namespace torvex {
namespace {

// In the order of DocumentKind.
constexpr const StrategyRow* kKinds[5] = {&kSingleRow};

const StrategyRow& row_of(const Node& document) {
    const auto has_fields = [&](const StrategyRow& row) { return &row.fields == &document.tag(); };
    for (const StrategyRow* row : kKinds) {
        if (row && has_fields(*row)) return *row;
    }
    return *std::ranges::find_if(preset_rows(), has_fields);
}

}  // namespace

Status expect_readable(DocumentKind kind) {
    if (kKinds[static_cast<std::size_t>(kind)]) return {};
    return refuse("only single-asset documents and presets can be read");
}

Result<NodePtr> Reader::strategy(const Json& value, DocumentKind kind) const {
    if (kind == DocumentKind::single && is_preset(value)) {
        const auto& [name, body] = *sole_member(value);
        const auto has_name = [&](const StrategyRow& row) { return row.fields.name == name; };
        return preset(std::ranges::find_if(preset_rows(), has_name)->fields, body);
    }
    if (Status status = expect_readable(kind); !status) return std::unexpected(std::move(status.error()));
    return record(kKinds[static_cast<std::size_t>(kind)]->fields, value);
}

BuiltStrategy build_strategy(const Node& document, BuildContext context, double equity) {
    if (!(equity > 0.0)) {
        return refuse(fill("initial equity must be strictly positive, but the account reports {}", equity));
    }
    try {
        return row_of(document).build(document, std::move(context), equity);
    } catch (const std::bad_alloc&) {
        return refuse("there is not enough memory for its windows");
    }
}

std::vector<Json> roots_of(const Node& document) {
    std::vector<Json> roots;
    for (std::size_t i = 0; i < document.values().size(); ++i) {
        const bool is_root = document.tag().form.fields()[i].type == FieldType::root;
        if (is_root) roots.push_back(std::get<Json>(document.values()[i]));
    }
    return roots;
}

// An embedded strategy sees the same columns, but neither the position nor the book around it. Bars without a
// symbol are taken for those of the one that it trades.
Result<ShadowRun> Builder::shadow_run(const Node& document) const {
    BuiltStrategy strategy =
        build_strategy(document, {.schema = context_.schema, .refused_a_stand_in = context_.refused_a_stand_in},
                       ShadowRun::opening_equity);
    if (!strategy) return std::unexpected(std::move(strategy.error()));
    const std::set<std::string> symbols = picked_symbols(roots_of(document));
    return ShadowRun(**strategy, Symbol(symbols.size() == 1 ? *symbols.begin() : ""));
}

}  // namespace torvex
