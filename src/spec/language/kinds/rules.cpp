#include "spec/language/kinds/rules.h"

namespace torvex {

Result<NodePtr> RulesBuilder::expression(const Written& fields, std::string_view name, bool is_signal) const {
    if (const NodePtr& node = fields.node(name)) return node;
    Result<NodePtr> read = builder_.filled(fields.scalar(name));
    if (read) return read;
    return within(fill("{} {}{}{} template build failed for symbol {}: ", names_.kind, side_, name,
                       is_signal ? " signal" : "", quoted(builder_.context().symbol->str())),
                  std::move(read));
}

template <class Out>
void RulesBuilder::take(const Written& fields, std::string_view name, Chain<Snapshot, Out>& place) {
    const auto fail = [&](auto refused) { status_ = std::unexpected(std::move(refused.error())); };
    if (!status_ || !fields.is_written(name)) return;
    const Result<NodePtr> written = expression(fields, name, std::is_same_v<Out, bool>);
    if (!written) return fail(written);
    Result<AnyChain> built = builder_.expression(**written);
    if (!built) return fail(std::move(built));
    auto chain = std::move(*built).into<Out>();
    if (!chain) return fail(std::move(chain));
    place = std::move(*chain);
}
template void RulesBuilder::take(const Written&, std::string_view, Signal&);
template void RulesBuilder::take(const Written&, std::string_view, Source&);

void RulesBuilder::take(const Written& fields, std::string_view name, std::optional<Source>& level) {
    if (fields.is_written(name)) take(fields, name, level.emplace(constant_source(0.0)));
}

void RulesBuilder::take_signals(const Written& side, SideRules& rules) {
    take(side, "enter", rules.enter);
    take(side, "exit", rules.exit);
}
void RulesBuilder::take_levels(const Written& side, SideRules& rules) {
    take(side, "stop_loss", rules.stop);
    take(side, "take_profit", rules.target);
}

void RulesBuilder::take_sides(const Written& document, TradeRules& rules) {
    for (const Side side : kSides) {
        const std::string_view name = side == Side::buy ? "long" : "short";
        const RecordPtr& written = document.record(name);
        if (!written) continue;
        side_ = std::string(name).append(names_.between);
        take_signals(*written, rules.on(side));
        take_levels(*written, rules.on(side));
    }
    side_.clear();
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
