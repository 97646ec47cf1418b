#include "python/src/sweep/optimize.h"

#include <algorithm>

#include "python/src/feed/input.h"
#include "python/src/spec/documents.h"
#include "python/src/sweep/sweep_classes.h"
#include "python/src/sweep/walk_forward_classes.h"
#include "python/src/toolkit/interrupt.h"
#include "python/src/toolkit/json.h"
#include "python/src/wallet/account_classes.h"
#include "spec/document/yaml.h"

namespace torvex::python {
namespace {

// The arguments in their order. Those that stay objects are read one after the other, each with errors of its own.
struct Asked {
    explicit Asked(Arguments& arguments);

    std::string text;
    PyObject* snapshots;
    AccountSettings account;
    PyObject *params, *grid;
    std::string kind;
    std::optional<std::vector<std::string>> metric_names;
    std::optional<std::string> best_by;
    std::optional<std::uint64_t> windowed;
    PyObject *walkforward, *panel;
    std::optional<std::string> panel_axis;
    double risk_aversion;
    std::optional<std::string> smooth;
    double smooth_min_support;
    std::optional<std::string> smooth_scale;
    bool shrink;
    std::optional<std::uint64_t> jobs;
    MetricSettings metrics;
    PyObject* costs;
    std::optional<std::string> base_dir;
    bool imports;
    std::optional<std::string> import_root;
};
constexpr char kParameters[] =
    "text, snapshots=None, *, cash=1.0, max_gross=None, leverage=1.0, margin_rate=0.0, maintenance_margin=None, "
    "params=None, grid=None, kind=\"auto\", metric_names=None, best_by=None, windowed=None, walkforward=None, "
    "panel=None, panel_axis=None, risk_aversion=0.0, smooth=None, smooth_min_support=0.0, smooth_scale=None, "
    "shrink=False, jobs=None, bars_per_year=252.0, risk_free_rate=0.0, costs=None, seconds_per_bar=None, "
    "base_dir=None, imports=True, import_root=None";

Asked::Asked(Arguments& arguments) {
    const auto take = [&]<class T>(T& value) {
        if constexpr (std::is_same_v<T, PyObject*>) {
            value = arguments.take_object();
        } else {
            value = arguments.take<T>();
        }
    };
    take(text);
    take(snapshots);
    take(account.cash);
    take(account.paper.max_gross);
    take(account.paper.leverage);
    take(account.paper.margin_rate);
    take(account.paper.maintenance_margin);
    take(params);
    take(grid);
    take(kind);
    take(metric_names);
    take(best_by);
    take(windowed);
    take(walkforward);
    take(panel);
    take(panel_axis);
    take(risk_aversion);
    take(smooth);
    take(smooth_min_support);
    take(smooth_scale);
    take(shrink);
    take(jobs);
    take(metrics.bars_per_year);
    take(metrics.risk_free_rate);
    take(costs);
    take(metrics.seconds_per_bar);
    take(base_dir);
    take(imports);
    take(import_root);
}

void expect(bool fits, const char* message) {
    if (!fits) raise(PyExc_ValueError, message);
}

// Keywords that exclude or need each other.
void check(const Asked& asked, const std::optional<FoldSizes>& folds) {
    expect(!folds || !asked.windowed, "`walkforward=` and `windowed=` are mutually exclusive");
    expect(asked.windowed != 0, "`windowed` must be positive");
    const bool has_panel = asked.panel != Py_None, has_snapshots = asked.snapshots != Py_None;
    if (asked.shrink) {
        expect(
            has_panel,
            "`shrink=True` needs `panel=` — partial pooling lets each panel member depart from the pooled answer, "
            "and without a panel there is nothing to pool");
        expect(
            asked.best_by.has_value(),
            "`shrink=True` needs `best_by=` — partial pooling shrinks a ranking key toward the panel's consensus, "
            "and without one there is no surface to select off");
        expect(
            !(asked.risk_aversion > 0.0),
            "`shrink=` and `risk_aversion=` are rival answers to the same question. `risk_aversion=` charges "
            "a parameter set for the spread between panel members; `shrink=` models that spread and lets each "
            "member move by however much of it is real. Applying both pays for the same disagreement twice. "
            "Pick one");
    }
    expect(has_panel || !asked.panel_axis,
           "`panel_axis=` needs `panel=` — there is no member name to substitute without one");
    expect(!has_panel || !has_snapshots,
           "pass either `snapshots` or `panel=`, not both — a pooled sweep reduces across the panel's members "
           "and has no separate single stream to rank against");
    expect(has_panel || has_snapshots, "pass either `snapshots` (one stream) or `panel=` (several, pooled)");
}

template <class T>
T read_keyword(const char* keyword, Result<T> result) {
    if (!result) raise(PyExc_ValueError, std::move(result.error()).within(fill("`{}`: ", keyword)).text());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

std::optional<Smoothing> read_smoothing(const Asked& asked) {
    AxisScales scales;
    if (asked.smooth_scale) {
        scales = read_keyword("smooth_scale", AxisScales::parse(*asked.smooth_scale));
        expect(asked.smooth.has_value(),
               "`smooth_scale=` needs `smooth=` — there is no neighbourhood to measure without a kernel");
    }
    if (!asked.smooth) return std::nullopt;
    const Kernel kernel = read_keyword("smooth", Kernel::parse(*asked.smooth));
    read_keyword("smooth_min_support", check_min_support(asked.smooth_min_support));
    return Smoothing{kernel, std::move(scales), asked.smooth_min_support};
}

// A fault in the text itself is told apart from those of what it imports.
Json load(const Asked& asked, WrittenText& written) {
    const auto found = [&](const char* place, Result<Json> result) {
        if (!result) result = within(place, std::move(result));
        return value_or_spec_error(std::move(result), written);
    };
    found("parsing strategy YAML: ", parse_yaml(asked.text, "(inline)"));
    return found("resolving imports: ", written.load("(inline)"));
}

std::vector<Metric> all_metrics() {
    std::vector<Metric> metrics;
    for (std::size_t i = 0; i < kMetrics.size(); ++i) metrics.push_back(Metric(i));
    return metrics;
}
Result<std::vector<Metric>> metrics_named(const std::optional<std::vector<std::string>>& names) {
    if (!names || names->empty()) return all_metrics();
    std::vector<Metric> metrics;
    for (const std::string& name : *names) {
        const Result<Metric> metric = find_metric(name);
        if (!metric) return std::unexpected(metric.error());
        metrics.push_back(*metric);
    }
    return metrics;
}

// A point that can't be run is named beside the error.
[[noreturn]] void raise_refused(const char* place, SearchRefusal refusal, const Grid& grid,
                                const WrittenText& written) {
    std::vector<std::string> values;
    if (refusal.point) {
        for (const auto& [name, value] : grid.params(*refusal.point)) {
            values.push_back(fill("{}={}", name, shown_param(value)));
        }
    }
    Refusal reason = std::move(refusal.reason).within(place);
    if (!values.empty()) reason = std::move(reason).noting(fill("while processing '{}'", joined(values, ", ")));
    raise_spec_error(reason, written);
}

bool names_costs(const Asked& asked, const std::optional<RankBy>& best_by, std::span<const Metric> columns) {
    const auto is_cost = [](const Metric metric) { return metric.row().section() == "costs"; };
    const bool has_names = asked.metric_names && !asked.metric_names->empty();
    return (best_by && is_cost(best_by->metric)) || (has_names && std::ranges::any_of(columns, is_cost));
}

// An axis that nothing reads gives rows that are all equal.
void warn_of_unread(const Trials& trials) {
    const std::set<std::string> read = open_params(trials.document, trials.kind);
    std::set<std::string> unread;
    for (const Subgrid& subgrid : trials.grid.subgrids()) {
        for (const Axis& axis : subgrid.axes()) unread.insert(axis.name);
    }
    if (trials.panel_axis) unread.insert(*trials.panel_axis);
    std::erase_if(unread, [&](const std::string& name) { return read.contains(name); });
    if (unread.empty()) return;
    warn(fill("no placeholder of the document reads `{}`, so its values make no difference. {}",
              joined(unread, "`, `"),
              read.empty() ? "The document has no placeholders."
                           : fill("Its placeholders are `{}`.", joined(read, "`, `"))));
}

Ref optimize(Arguments& arguments) {
    const Asked asked(arguments);
    const std::optional<FoldSizes> folds = read_fold_sizes(asked.walkforward);
    check(asked, folds);
    const bool is_panel = asked.panel != Py_None;
    Streams streams;
    if (is_panel) streams = read_panel(asked.panel);
    std::optional<Smoothing> smoothing = read_smoothing(asked);
    if (!is_panel) streams.bars.push_back(snapshots_from_sequence(asked.snapshots));
    const Params params = params_of(asked.params);
    read_keyword("params", expect_no_axes(params));
    WrittenText written = written_text(asked.text, asked.base_dir, asked.imports, asked.import_root);
    const Json document = load(asked, written);
    const std::optional<DocumentKind> kind =
        asked.kind == "auto" ? detect_kind(document) : kind_named(asked.kind);
    Trials trials{document,
                  kind.value_or(DocumentKind::single),
                  read_grid(asked.grid, params),
                  streams.members(),
                  is_panel,
                  asked.panel_axis,
                  asked.account,
                  asked.metrics};
    trials.account.costs = coerce_cost_config(asked.costs);
    if (asked.jobs.value_or(0) > 0) trials.most_threads = *asked.jobs;

    const auto found = [&]<class T, class E>(std::expected<T, E> result) {
        const char* place = !folds ? "optimize: " : is_panel ? "pooled walkforward: " : "walkforward: ";
        if (!result) raise_refused(place, std::move(result.error()), trials.grid, written);
        if constexpr (!std::is_void_v<T>) return std::move(*result);
    };
    if (!kind) found(Status(refuse(fill("unknown strategy kind `{}`", asked.kind))));
    warn_of_unread(trials);
    std::vector<Metric> columns = found(metrics_named(asked.metric_names));
    const RankingRequest ranking{asked.best_by, asked.risk_aversion, std::move(smoothing), asked.shrink};
    const std::optional<RankBy> best_by = found(ranking.read(trials.grid));

    SweepInterrupt interrupt;
    if (!folds) {
        const bool with_costs = names_costs(asked, best_by, columns);
        const SweepSettings settings{std::move(columns), best_by, asked.windowed.value_or(0), with_costs};
        return new_object(SweepResult(
            found(run_watched(interrupt, [&] { return sweep(trials, settings, interrupt.stop()); }))));
    }
    WalkForward walk =
        found(run_watched(interrupt, [&] { return walk_forward(trials, best_by, *folds, interrupt.stop()); }));
    if (is_panel) return new_object(PanelWalkForwardResult(std::move(walk), std::move(columns)));
    return new_object(WalkForwardResult(std::move(walk), std::move(columns)));
}

}  // namespace

Functions optimize_functions() {
    return {function<"optimize", kParameters, optimize>(
        "Try a strategy document with many values for what it leaves open, and rank what they earned.\n\n"
        "    sweep = optimize(\"!ma_crossover {root: BTC, fast: !param FAST, slow: !param SLOW}\", snapshots,\n"
        "                     grid=[{\"FAST\": [5, 10], \"SLOW\": \"20..60:10\"}], best_by=\"sharpe\")\n"
        "    sweep.best.values, sweep.best.metrics[\"returns.total_pct\"]\n\n"
        "`text` is a document as `load_spec` takes it, and `snapshots` are bars as its `run` takes them.\n"
        "In a dict of `grid`, lists and ranges are axes, and every value of one is combined with every\n"
        "value of the others; anything else stays. Further dicts add further blocks. `params` are values\n"
        "for all of them.\n\n"
        "- `best_by` names the metric to rank by, of `metric_names` or any other. With `windowed` bars\n"
        "  each run is judged window by window, and `risk_aversion` is what a deviation between windows\n"
        "  costs it.\n"
        "- `smooth` ranks each point by its neighbours, too: \"box:1\" by those one step away on every\n"
        "  axis, and \"triangle:2\" or \"gaussian:1\" the less the further away. `smooth_scale` says how\n"
        "  far apart values are (\"log\", or \"SLOW:linear\"), `smooth_min_support` from 0 to 1 how much\n"
        "  of a neighbourhood it takes.\n"
        "- `walkforward=(500, 100)` chooses on 500 bars and trades the choice on the 100 that follow,\n"
        "  over and over. A third number is a gap between them. Without `best_by` every fold takes the\n"
        "  first point of the grid.\n"
        "- `panel` is a dict of several streams of bars in place of `snapshots`. One set of values is\n"
        "  chosen for all; with `shrink=True` each member may depart from it, as far as it has good\n"
        "  reason. `panel_axis` names the placeholder that stands for each member's key, such as its\n"
        "  symbol.\n"
        "- `cash`, `leverage`, `max_gross`, `margin_rate`, `maintenance_margin` and `costs` are those of\n"
        "  the account that each run opens, see `PaperWallet`.\n\n"
        "`jobs` is the number of threads, or else as many as there are cores; the result is always the\n"
        "same.")};
}

}  // namespace torvex::python
