// Documents of a strategy of one symbol.
#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

constexpr WrittenField signal(std::string_view name, Omitted omitted = {}) {
    return {name, FieldType::typed_node, omitted, {}, Slot::boolean};
}
constexpr WrittenField number(std::string_view name) {
    return {name, FieldType::typed_node, {}, {}, Slot::real};
}

constexpr WrittenField kSideFields[] = {signal("enter", Omitted::required), signal("exit"), number("stop_loss"),
                                        number("take_profit")};
constexpr RecordRow kSide{"SideSpec", kSideFields, "side"};
constexpr WrittenField side(std::string_view name) {
    return {name, FieldType::record, {}, {}, Slot::none, &kSide};
}

constexpr WrittenField kFields[] = {{"root", FieldType::root, Omitted::sole_series, {}},
                                    side("long"),
                                    side("short"),
                                    number("sizing"),
                                    signal("rebalance_on"),
                                    {"meta", FieldType::other, {}, {}}};

// Builds expressions into the places of their chains, up to the first refusal. What is not written leaves its
// place as it is.
class Rules {
public:
    explicit Rules(BuildContext context) : builder_(std::move(context)) {}

    template <class Out>
    void take(const NodePtr& written, Chain<Snapshot, Out>& place) {
        if (!written || !status) return;
        Result<AnyChain> built = builder_.expression(*written);
        if (!built) return fail(std::move(built));
        auto chain = std::move(*built).into<Out>();
        if (!chain) return fail(std::move(chain));
        place = std::move(*chain);
    }
    void take(const NodePtr& written, std::optional<Source>& level) {
        if (written) take(written, level.emplace(constant_source(0.0)));
    }
    void take(const RecordPtr& side, SideRules& rules) {
        if (!side) return;
        take(side->node("enter"), rules.enter);
        take(side->node("exit"), rules.exit);
        take(side->node("stop_loss"), rules.stop);
        take(side->node("take_profit"), rules.target);
    }

    Status status;

private:
    void fail(auto refused) { status = std::unexpected(std::move(refused.error())); }

    Builder builder_;
};

BuiltStrategy build(const Record& document, BuildContext context, double equity) {
    const Result<std::string> symbol = sole_symbol(document.scalar("root"), kRoot, "single-asset");
    if (!symbol) return std::unexpected(symbol.error());
    context.root = document.scalar("root");
    context.book = Joint<Book>(Book(equity));

    SingleAssetRules chains;
    Rules rules(context);
    rules.take(document.record("long"), chains.longs());
    rules.take(document.record("short"), chains.shorts());
    rules.take(document.node("sizing"), chains.sizing);
    rules.take(document.node("rebalance_on"), chains.rebalance);
    if (!rules.status) return std::unexpected(std::move(rules.status.error()));
    return std::make_unique<SingleAsset>(Symbol(*symbol), std::move(chains), context.book, context.position);
}

}  // namespace

constexpr StrategyRow kSingleRow{{"SingleStrategySpec", kFields, "single"}, build};

}  // namespace torvex
