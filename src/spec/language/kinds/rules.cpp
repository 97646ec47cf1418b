#include "spec/language/kinds/rules.h"

namespace torvex {

Result<NodePtr> RulesBuilder::expression(const Written& fields, std::string_view name, bool is_signal) const {
    if (const NodePtr& node = fields.node(name)) return node;
    Result<NodePtr> read = builder_.filled(fields.scalar(name));
    if (read) return read;
    return within(fill("{} {}{}{}{} template build failed for symbol {}: ", names_.kind, side_,
                       side_.empty() ? "" : names_.between, name, is_signal ? " signal" : "",
                       in_quotes(builder_.context().symbol->str())),
                  std::move(read));
}

template <class Out>
void RulesBuilder::take(const Written& fields, std::string_view name, Chain<Snapshot, Out>& place) {
    const auto fail = [&](auto refused) {
        Refusal refusal = std::move(refused.error()).within_key(name);
        if (!side_.empty()) refusal = std::move(refusal).within_key(side_);
        status_ = std::unexpected(std::move(refusal));
    };
    if (!status_ || !fields.is_written(name)) return;
    const Result<NodePtr> written = expression(fields, name, std::is_same_v<Out, bool>);
    if (!written) return fail(written);
    Result<AnyChain> built = builder_.expression(**written);
    if (!built) return fail(std::move(built));
    auto chain = std::move(*built).into<Out>();
    if (!chain) return fail(std::unexpected(noting_unknown_tag(std::move(chain.error()), **written)));
    place = std::move(*chain);
}
template void RulesBuilder::take(const Written&, std::string_view, Chain<Snapshot, bool>&);
template void RulesBuilder::take(const Written&, std::string_view, Chain<Snapshot, double>&);

void RulesBuilder::take(const Written& fields, std::string_view name, std::optional<Source>& level) {
    if (fields.is_written(name)) take(fields, name, level.emplace(constant_source(0.0)));
}

void RulesBuilder::take_signals(std::string_view name, const Written& side, SideRules& rules) {
    side_ = name;
    take(side, "enter", rules.enter);
    take(side, "exit", rules.exit);
    side_ = {};
}
void RulesBuilder::take_levels(std::string_view name, const Written& side, SideRules& rules) {
    side_ = name;
    take(side, "stop_loss", rules.stop);
    take(side, "take_profit", rules.target);
    side_ = {};
}

void RulesBuilder::take_sides(const Written& document, TradeRules& rules) {
    for (const Side side : kSides) {
        const std::string_view name = side == Side::buy ? "long" : "short";
        const RecordPtr& written = document.record(name);
        if (!written) continue;
        take_signals(name, *written, rules.on(side));
        take_levels(name, *written, rules.on(side));
    }
}

Result<Signal> gate_of(const Record& document, const BuildContext& context, Signal otherwise) {
    RulesBuilder builder(context);
    builder.take(document, "rebalance_on", otherwise);
    return builder.finished(std::move(otherwise));
}

BuildContext context_for(const Scope& scope, const BuildContext& document) {
    BuildContext context = document;
    context.symbol = scope.symbol;
    context.slots = {{"SYM", scope.symbol.str()}};
    context.position = scope.position;
    context.book = scope.book;
    context.known = {};  // of expressions that read another symbol
    return context;
}

Universe universe_of(const Record& document) {
    const NodePtr& written = document.node("universe");
    if (!written) return Universe::floating();
    std::vector<Symbol> symbols;
    for (const Json& symbol : *written->scalar("symbols").list()) symbols.emplace_back(*symbol.text());
    return written->tag().name == "all_of" ? Universe::all_of(std::move(symbols))
                                           : Universe::any_of(std::move(symbols));
}

}  // namespace torvex
