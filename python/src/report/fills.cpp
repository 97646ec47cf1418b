// What a run traded: BarFill, and the shares of a portfolio's children in it.
#include "python/src/report/report_classes.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

// --- BarFill -------------------------------------------------------------------------------------------------

BarFill make(Arguments& arguments) {
    const auto bar = arguments.take<std::uint64_t>();
    return {bar, arguments.take<Fill>()};
}
std::string write(const BarFill& fill) {
    const Fill& order = fill.fill;
    return torvex::fill("Fill(bar={}, order=Order(symbol='{}', side='{}', units={}, price={}, kind='{}'))",
                        fill.bar, order.symbol.str(), side_name(order.side), order.units, order.price,
                        text(order.kind));
}
Ref reduce(const BarFill& fill) { return rebuilt_by_class<BarFill>(fill.bar, fill.fill); }

// --- ChildFill --------------------------------------------------------------------------------------------

std::string write_child(const ChildFill& fill) {
    const Fill& order = fill.fill;
    return torvex::fill(
        "ChildFill(child={}, bar={}, crossed={}, order=Order(symbol='{}', side='{}', units={}, price={}))",
        fill.child, fill.bar, fill.crossed ? "True" : "False", order.symbol.str(), side_name(order.side),
        order.units, order.price);
}

// --- Attribution ------------------------------------------------------------------------------------------

std::size_t child_count(const Attribution& attribution) { return attribution.names.size(); }

// One value a child, for each bar.
template <std::vector<double> Attribution::*values>
std::vector<std::vector<double>> rows(const Attribution& attribution) {
    std::vector<std::vector<double>> rows(attribution.bars());
    auto value = (attribution.*values).begin();
    for (std::vector<double>& row : rows) {
        for (std::size_t child = 0; child < child_count(attribution); ++child) row.push_back(*value++);
    }
    return rows;
}
std::vector<double> child_equity(const Attribution& attribution, Arguments& arguments) {
    const auto child = arguments.take<std::uint64_t>();
    if (child >= child_count(attribution)) {
        raise(PyExc_IndexError,
              fill("child index {} out of range (portfolio has {} children)", child, child_count(attribution)));
    }
    std::vector<double> column(attribution.bars());
    for (std::size_t bar = 0; bar < column.size(); ++bar) column[bar] = attribution.equity_of(child, bar);
    return column;
}
std::string write_attribution(const Attribution& attribution) {
    return fill("Attribution(children=[{}], bars={}, fills={})", joined(attribution.names, ", "),
                attribution.bars(), attribution.fills.size());
}

}  // namespace

template <>
const ClassRow& class_row<BarFill>() {
    static const ClassRow row = {
        .name = "Fill",
        .doc =
            "A filled order and the bar at which it filled.\n\n"
            "`RunReport.fills` lists them. Who drives a wallet bar by bar builds them from the orders that it\n"
            "returns:\n\n"
            "    fills += [Fill(bar, order) for order in wallet.update(\"BTC\", candle)]",
        .constructor = constructor<"bar, order", make>(),
        .methods = {method<"__reduce__", "", reduce>("How pickle rebuilds the fill.")},
        .properties = {property<&BarFill::bar>("bar", "The bar at which it filled; the run's first is 0."),
                       property<&BarFill::fill>("order", "The `Order` that filled."),
                       absent("price", "`fill.order.price` is what it traded at"),
                       absent("units", "`fill.order.units` is how much it traded")},
        .slots = {repr<write>()},
    };
    return row;
}

template <>
const ClassRow& class_row<ChildFill>() {
    static const ClassRow row = {
        .name = "ChildFill",
        .doc = "One child's share of what a portfolio traded.",
        .properties = {property<&ChildFill::child>("child", "The child's place in `Attribution.names`."),
                       property<&ChildFill::bar>("bar", "The bar, counted as `Fill.bar` is."),
                       property<&ChildFill::fill>("order",
                                                  "The child's own units, at its own price and with its part "
                                                  "of the commission."),
                       property<&ChildFill::crossed>(
                           "crossed", "Whether it was traded with a sibling: the account has no fill for it.")},
        .slots = {repr<write_child>()},
    };
    return row;
}

template <>
const ClassRow& class_row<Attribution>() {
    static const ClassRow row = {
        .name = "Attribution",
        .doc =
            "What each child of a portfolio traded, and what it was worth on each bar.\n\n"
            "A child's `equity` is the capital that it has to trade with. Rebalancing moves capital from one child to\n"
            "another, which is neither profit nor loss. What each has earned since the run began is found without it:\n\n"
            "    children = report.attribution\n"
            "    worth = numpy.subtract(children.equity, children.moved)\n"
            "    worth[-1] - worth[0]",
        .methods = {method<"child_equity", "index", child_equity>("One child's equity, one value a bar.")},
        .properties =
            {property<&Attribution::names>("names", "The children's names, in the order they were added."),
             property<child_count>("child_count", "How many children there are."),
             property<&Attribution::fills>(
                 "fills",
                 "Every `ChildFill`, in the order of booking. One fill of the account may be shared "
                 "by several children, and what children traded with each other has none."),
             property<rows<&Attribution::equity>>(
                 "equity", "For each bar, the equity of each child: `equity[bar][child]`."),
             property<rows<&Attribution::moved>>(
                 "moved",
                 "Likewise, how much of it rebalances have given the child since the run began, or taken\n"
                 "where it is negative. What is left is what the child began with and has earned.")},
        .slots = {repr<write_attribution>()},
    };
    return row;
}

}  // namespace torvex::python
