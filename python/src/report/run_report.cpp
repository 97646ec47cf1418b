#include <algorithm>
#include <limits>

#include "python/src/feed/output.h"
#include "python/src/report/details.h"
#include "python/src/report/report_classes.h"

namespace torvex::python {
namespace {

// --- Rejected ---------------------------------------------------------------------------------------------

std::string symbol(const Rejected& rejected) { return rejected.rejection.symbol.str(); }
std::string_view error(const Rejected& rejected) { return text(rejected.rejection.error); }
std::string_view kind(const Rejected& rejected) { return text(rejected.rejection.kind); }
std::uint64_t id(const Rejected& rejected) { return rejected.rejection.id.number; }
std::string write_rejected(const Rejected& rejected) {
    return fill("Rejected(bar={}, symbol='{}', error='{}', kind='{}')", rejected.bar, symbol(rejected),
                error(rejected), kind(rejected));
}

// --- RunReport --------------------------------------------------------------------------------------------

// What the constructor and pickles of every age begin with.
RunReport make(Arguments& arguments) {
    RunReport report;
    report.equity_curve = arguments.take<std::vector<double>>();
    report.initial_equity = arguments.take<double>();
    report.fills = arguments.take<std::optional<std::vector<BarFill>>>().value_or(std::vector<BarFill>());
    report.ruin_bar = arguments.take<std::optional<std::uint64_t>>();
    return report;
}

Ref equity_array(const RunReport& report) {
    const std::vector<double>& curve = report.equity_curve;
    const NumpyArray array(import("numpy"), to_python(curve.size()), "float64");
    std::ranges::copy(curve, array.data<double>(1, 'd'));
    return array.array();
}

Ref carry_coverage(const RunReport& report) {
    return report.carry_coverage ? tuple_of(report.carry_coverage->wanted, report.carry_coverage->seen)
                                 : none();
}

// How many fills traded materially less than was asked for, and the worst share among them.
Ref materially_fitted(const RunReport& report) {
    std::uint64_t count = 0;
    double worst = std::numeric_limits<double>::infinity();
    for (const BarFill& fill : report.fills) {
        if (!fill.fill.is_materially_fitted()) continue;
        ++count;
        worst = std::min(worst, fill.fill.fill_ratio());
    }
    return count ? tuple_of(count, worst) : none();
}

std::string write(const RunReport& report) {
    return fill("RunReport(bars={}, fills={}, rejections={}, initial_equity={}, ruin_bar={})",
                report.equity_curve.size(), report.fills.size(), report.rejections.size(),
                report.initial_equity, report.ruin_bar ? fill("Some({})", *report.ruin_bar) : "None");
}

Ref reduce(const RunReport& report) {
    return rebuilt_by("_rebuild_run_report", report.equity_curve, report.initial_equity, report.fills,
                      report.ruin_bar, pickled_details(report));
}

}  // namespace

Ref rebuild_run_report(Arguments& arguments) {
    RunReport report = make(arguments);
    // Pickles of earlier versions end before the details.
    if (PyObject* details = arguments.take_object(); details != Py_None) unpickle_details(details, report);
    return new_object(std::move(report));
}

template <>
const ClassRow& class_row<Rejected>() {
    static const ClassRow row = {
        .name = "Rejected",
        .doc =
            "An order that the account refused, and the bar at which it did.\n\n"
            "A refusal is otherwise invisible: an order that was accepted when it was submitted can still fail\n"
            "when it fills. Where `RunReport.rejections` is not empty, the run did not trade the way its strategy\n"
            "said.",
        .properties = {property<&Rejected::bar>("bar", "The bar at which the order was refused."),
                       property<symbol>("symbol", "What it was to trade."),
                       property<error>("error", "Why it was refused."),
                       property<kind>("kind",
                                      "What kind of order it was, named as `Order.kind` is. After a refused "
                                      "stop the position is still open."),
                       property<id>("id", "The id of its submission.")},
        .slots = {repr<write_rejected>()},
    };
    return row;
}

template <>
const ClassRow& class_row<RunReport>() {
    static const ClassRow row = {
        .name = "RunReport",
        .doc =
            "What a run leaves behind: its equity curve, fills, refused orders and initial equity.\n\n"
            "`evaluate_report` judges it. Its fills, and the trades that they make, become frames with the dates of the bars\n"
            "like this:\n\n"
            "    pandas.DataFrame([{\"date\": bars.index[fill.bar], \"side\": fill.order.side,\n"
            "                       \"units\": fill.order.units, \"price\": fill.order.price} for fill in report.fills])\n"
            "    pandas.DataFrame([{\"from\": bars.index[trade.entry_bar], \"to\": bars.index[trade.exit_bar],\n"
            "                       \"earned\": trade.pnl} for trade in metrics.reconstruct_trades(report.fills)])\n\n"
            "Runs of strategies return one. An equity curve that comes from elsewhere, such as a live account,\n"
            "becomes one by hand, and can be evaluated like a run:\n\n"
            "    report = RunReport(curve, 10_000.0)\n"
            "    metrics = evaluate_report(report, bars_per_year=252)\n\n"
            "Without `fills` its trade statistics are those of a run that never traded. `rejections` is always\n"
            "empty on a report made by hand.",
        .constructor = constructor<"equity_curve, initial_equity, *, fills=None, ruin_bar=None", make>(),
        .methods = {method<"__reduce__", "", reduce>(
            "How pickle rebuilds the report, with all that it holds.")},
        .properties =
            {property<&RunReport::equity_curve>(
                 "equity_curve", "The account's equity at the end of each bar, as a new list on every read."),
             property<equity_array>(
                 "equity_array",
                 "`equity_curve` as a new numpy array, which is much faster to make.\n"
                 "`pandas.Series(report.equity_array, bars.index)` gives each value its date."),
             property<&RunReport::fills>("fills", "Every `Fill`, in order, as a new list on every read."),
             property<&RunReport::attribution>(
                 "attribution",
                 "The `Attribution` of a portfolio's run to its children, else None. Carry and interest are\n"
                 "the account's alone: they are not split among the children."),
             property<&RunReport::rejections>("rejections", "The `Rejected` orders, in order."),
             property<&RunReport::initial_equity>("initial_equity",
                                                  "The account's equity before the first bar."),
             property<&RunReport::ruin_bar>(
                 "ruin_bar",
                 "The bar that ended with no equity left, or None. All was sold on it, "
                 "nothing traded after it, and the equity is 0 from there on."),
             property<carry_coverage>(
                 "carry_coverage",
                 "On how many bars a carry rate was wanted, and on how many of them there was "
                 "one. None where the account does not say."),
             property<materially_fitted>(
                 "materially_fitted",
                 "How many fills traded materially less than their orders asked for, and the "
                 "smallest share among them; None without such fills."),
             absent("plot", "`pandas.Series(report.equity_curve, bars.index).plot()` draws the account"),
             absent("stats", "`evaluate_report(report)` judges the run"),
             absent("metrics", "`evaluate_report(report)` judges the run"),
             absent("trades", "`metrics.reconstruct_trades(report.fills)` gives the trades")},
        .slots = {repr<write>()},
        .advice = "a run gives one: `strategy.run(wallet, bars)`",
    };
    return row;
}

}  // namespace torvex::python
