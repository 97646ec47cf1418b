#include "spec/language/builder.h"

#include "base/text.h"
#include "runtime/leaves/constant.h"
#include "runtime/leaves/pick.h"
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/reader.h"
#include "strategies/shadow_run.h"

namespace torvex {
namespace {

Result<AnyChain> build(const Node& node, Builder& builder) {
    try {
        return node.tag().maker.build(node, builder);
    } catch (const std::bad_alloc&) {
        return refuse("there is not enough memory for its window");
    } catch (const Stopped& stop) {
        return refuse(stop.what());  // of a chain that could no longer be walked
    }
}

// Something of the node's type, unless there is a fault in one of its expressions.
Result<AnyChain> in_place_of(const Node& node, Builder& builder) {
    for (const FieldValue& value : node.values()) {
        const NodePtr& part = Written::pointer<NodePtr>(value);
        if (!part) continue;
        if (Result<AnyChain> built = builder.expression(*part); !built) return built;
    }
    if (node.type() == PayloadType::Atom) return Chain<Snapshot, Atom>(Pick());
    return Chain<Snapshot, double>(Value<Snapshot>(1.0));
}

}  // namespace

std::shared_ptr<std::size_t> joined_count(BuildContext& context) {
    std::shared_ptr<std::size_t> count = context.count.lock();
    if (!count) context.count = count = std::make_shared<std::size_t>(0);
    return count;
}

// What is known of an expression is found by all that it is made of, and the series that it reads where it names none.
Result<AnyChain> Builder::expression(const Node& node) {
    const bool may_be_known = context_.known && !context_.reads_built_bars && node.type() == PayloadType::Real;
    if (!may_be_known) return new_expression(node);
    std::string text = (context_.root.is_null() ? context_.traded.save() : context_.root).write();
    node.write(text);
    const std::size_t before = *count_;
    if (auto known = context_.known.find(text); known && before + known->expressions <= kMostExpressions) {
        *count_ += known->expressions;
        return std::move(known->chain);
    }
    Result<AnyChain> chain = new_expression(node);
    if (!chain || chain->type() != PayloadType::Real) return chain;
    return context_.known.add(std::move(text), *std::move(*chain).into<double>(), *count_ - before);
}

Result<AnyChain> Builder::new_expression(const Node& node) {
    if (++*count_ > kMostExpressions)
        return refuse(fill("a strategy is built of at most {} expressions", kMostExpressions));
    Result<AnyChain> chain = build(node, *this);
    const bool has_stand_in = context_.refused_a_stand_in && node.is_open();
    const bool is_about_itself = !chain && !chain.error().has_tags();  // and no expression within it
    if (is_about_itself && has_stand_in && node.tag().weighs_fields) {
        *context_.refused_a_stand_in = true;
        chain = in_place_of(node, *this);
    }
    if (!chain) return within_tag(node.tag().name, std::move(chain));
    return chain;
}

template <class Out>
Result<Chain<Snapshot, Out>> Builder::typed(const Node& node) {
    Result<AnyChain> chain = expression(node);
    if (!chain) return std::unexpected(std::move(chain.error()));
    Result<Chain<Snapshot, Out>> converted = std::move(*chain).into<Out>();
    if (converted) return converted;
    // A word that names a tag is that tag, where a text was meant.
    const bool is_word = std::is_same_v<Out, SharedText> && node.tag().yields.rule == Yields::always;
    Refusal refusal = noting_unknown_tag(std::move(converted.error()), node);
    if (is_word) {
        refusal = std::move(refusal).noting(
            fill("`{}` names a tag; as a text it is `!value {}`", node.tag().name, node.tag().name));
    }
    return within_tag(node.tag().name, Result<Chain<Snapshot, Out>>(std::unexpected(std::move(refusal))));
}
template Result<Chain<Snapshot, double>> Builder::typed(const Node&);
template Result<Chain<Snapshot, bool>> Builder::typed(const Node&);
template Result<Chain<Snapshot, Atom>> Builder::typed(const Node&);
template Result<Chain<Snapshot, Candle>> Builder::typed(const Node&);
template Result<Chain<Snapshot, SharedText>> Builder::typed(const Node&);

Result<NodePtr> Builder::filled(const Json& tree) const {
    const Result<Json> filled = fill_slots(tree, context_.slots);
    if (!filled) return std::unexpected(filled.error());
    Holes told;  // by the check already
    return Reader(context_.refused_a_stand_in ? &told : nullptr).expression(*filled);
}

Result<Joint<Position>> Builder::position() const {
    if (context_.position) return *context_.position;
    return refuse("a level of a pair is a value of its spread, and this is a price of one leg");
}

Result<AnyChain> Builder::over_built_bars(const Node& node) const {
    BuildContext context = context_;
    context.reads_built_bars = true;
    return Builder(std::move(context)).expression(node);
}

Result<Joint<Book>> Builder::book(const NodePtr& source) const {
    if (!source || source->tag().name == "strategy_book") return context_.book;
    if (source->tag().name != "portfolio_book") {
        return refuse(
            fill("expected a book source (!strategy_book or !portfolio_book) in the `source:` slot of a "
                 "book-reading node, got !{}",
                 source->tag().name));
    }
    if (context_.portfolio_book) return *context_.portfolio_book;
    return refuse(
        "!portfolio_book: not inside a portfolio weight scope — this source only makes sense in a portfolio's "
        "`weights:` expression");
}

// An embedded strategy sees the same columns, but neither the position nor the book around it. Bars without a
// symbol are taken for those of the one that it trades, or of a pair's left one.
Result<ShadowRun> Builder::shadow_run(const Record& document) const {
    const std::vector<Json> roots = roots_of(document);
    if (context_.reads_built_bars && picked_symbols(roots).size() != 1) {
        return refuse(
            "bars that are built from others are those of one symbol, which a strategy has to name here");
    }
    BuiltStrategy strategy = build_strategy(document, {.columns = context_.columns,
                                                       .book = Joint<Book>(Book(ShadowRun::opening_equity)),
                                                       .refused_a_stand_in = context_.refused_a_stand_in,
                                                       .reads_built_bars = context_.reads_built_bars,
                                                       .count = count_});
    if (!strategy) return std::unexpected(std::move(strategy.error()));
    const std::set<std::string> symbols = roots.empty() ? std::set<std::string>() : picked_symbols(roots[0]);
    return ShadowRun(**strategy, Symbol(symbols.size() == 1 ? *symbols.begin() : ""));
}

}  // namespace torvex
