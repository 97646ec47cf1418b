#include "python/src/sweep/optimize.h"

#include <algorithm>

#include "evaluation/year_doubts.h"
#include "python/src/feed/input.h"
#include "python/src/spec/documents.h"
#include "python/src/sweep/sweep_classes.h"
#include "python/src/sweep/walk_forward_classes.h"
#include "python/src/toolkit/interrupt.h"
#include "python/src/toolkit/json.h"
#include "python/src/toolkit/keywords.h"
#include "python/src/wallet/account_classes.h"
#include "spec/document/yaml.h"
#include "sweep/range.h"
#include "sweep/readiness.h"
#include "sweep/search_doubts.h"

namespace torvex::python {
namespace {

using Asked = Keywords<
    Keyword<"text", std::string>, Keyword<"snapshots=None, *", PyObject*>, Keyword<"cash=1.0", double>,
    Keyword<"max_gross=None", std::optional<double>>, Keyword<"leverage=1.0", double>,
    Keyword<"margin_rate=0.0", double>, Keyword<"maintenance_margin=None", std::optional<double>>,
    Keyword<"params=None", PyObject*>, Keyword<"grid=None", PyObject*>, Keyword<"kind=\"auto\"", std::string>,
    Keyword<"metric_names=None", std::optional<std::vector<std::string>>>,
    Keyword<"best_by=None", std::optional<std::string>>, Keyword<"windowed=None", std::optional<std::uint64_t>>,
    Keyword<"walkforward=None", PyObject*>, Keyword<"panel=None", PyObject*>,
    Keyword<"panel_axis=None", std::optional<std::string>>, Keyword<"risk_aversion=0.0", double>,
    Keyword<"smooth=None", std::optional<std::string>>, Keyword<"smooth_min_support=0.0", double>,
    Keyword<"smooth_scale=None", std::optional<std::string>>, Keyword<"shrink=False", bool>,
    Keyword<"jobs=None", std::optional<std::uint64_t>>, Keyword<"bars_per_year=252.0", double>,
    Keyword<"risk_free_rate=0.0", double>, Keyword<"costs=None", PyObject*>,
    Keyword<"seconds_per_bar=None", std::optional<double>>,
    Keyword<"base_dir=None", std::optional<std::string>>, Keyword<"imports=True", bool>,
    Keyword<"import_root=None", std::optional<std::string>>>;

void expect(bool fits, const char* message) {
    if (!fits) raise(PyExc_ValueError, message);
}

// Keywords that exclude or need each other.
void check(const Asked& asked, const std::optional<FoldSizes>& folds) {
    expect(!folds || !asked.get<"windowed">(), "`walkforward=` and `windowed=` are mutually exclusive");
    expect(asked.get<"windowed">() != 0, "`windowed` must be positive");
    const bool has_panel = asked.get<"panel">() != Py_None, has_snapshots = asked.get<"snapshots">() != Py_None;
    if (asked.get<"shrink">()) {
        expect(
            has_panel,
            "`shrink=True` needs `panel=` — partial pooling lets each panel member depart from the pooled answer, "
            "and without a panel there is nothing to pool");
        expect(
            asked.get<"best_by">().has_value(),
            "`shrink=True` needs `best_by=` — partial pooling shrinks a ranking key toward the panel's consensus, "
            "and without one there is no surface to select off");
        expect(
            !(asked.get<"risk_aversion">() > 0.0),
            "`shrink=` and `risk_aversion=` are rival answers to the same question. `risk_aversion=` charges "
            "a parameter set for the spread between panel members; `shrink=` models that spread and lets each "
            "member move by however much of it is real. Applying both pays for the same disagreement twice. "
            "Pick one");
    }
    expect(has_panel || !asked.get<"panel_axis">(),
           "`panel_axis=` needs `panel=` — there is no member name to substitute without one");
    expect(!has_panel || !has_snapshots,
           "pass either `snapshots` or `panel=`, not both — a pooled sweep reduces across the panel's members "
           "and has no separate single stream to rank against");
    expect(has_panel || has_snapshots, "pass either `snapshots` (one stream) or `panel=` (several, pooled)");
}

template <class T>
T read_keyword(const char* keyword, Result<T> result) {
    if (!result) result = within(fill("`{}`: ", keyword), std::move(result));
    return value_or_raise(std::move(result));
}

std::optional<Smoothing> read_smoothing(const Asked& asked) {
    AxisScales scales;
    if (asked.get<"smooth_scale">()) {
        scales = read_keyword("smooth_scale", AxisScales::parse(*asked.get<"smooth_scale">()));
        expect(asked.get<"smooth">().has_value(),
               "`smooth_scale=` needs `smooth=` — there is no neighbourhood to measure without a kernel");
    }
    if (!asked.get<"smooth">()) return std::nullopt;
    const Kernel kernel = read_keyword("smooth", Kernel::parse(*asked.get<"smooth">()));
    read_keyword("smooth_min_support", check_min_support(asked.get<"smooth_min_support">()));
    return Smoothing{kernel, std::move(scales), asked.get<"smooth_min_support">()};
}

AccountSettings account_of(const Asked& asked) {
    return {.cash = asked.get<"cash">(),
            .paper = {.leverage = asked.get<"leverage">(),
                      .max_gross = asked.get<"max_gross">(),
                      .margin_rate = asked.get<"margin_rate">(),
                      .maintenance_margin = asked.get<"maintenance_margin">()},
            .costs = coerce_cost_config(asked.get<"costs">())};
}

// A fault in the text itself is told apart from those of what it imports.
Json load(const Asked& asked, WrittenText& written) {
    const auto found = [&](const char* place, Result<Json> result) {
        if (!result) result = within(place, std::move(result));
        return value_or_spec_error(std::move(result), written);
    };
    found("parsing strategy YAML: ", parse_yaml(asked.get<"text">(), "(inline)"));
    return found("resolving imports: ", written.load("(inline)"));
}

// A placeholder that has no value on a panel mostly stands for the key of its member.
Refusal with_panel_axis(Refusal reason, const Trials& trials) {
    if (!trials.is_panel || trials.panel_axis) return reason;
    Holes open;
    (void)bind_params_for_check(trials.document, trials.grid.params(0), open);
    for (const auto& [hole, finding] : open.findings()) {
        if (hole.origin != Origin::param) continue;
        return std::move(reason).noting(
            fill("`panel_axis=\"{}\"` gives `{}` the key of each member", hole.name, hole.name));
    }
    return reason;
}

// A point that can't be run is named beside the error.
[[noreturn]] void raise_refused(const char* place, SearchRefusal refusal, const Trials& trials,
                                const WrittenText& written) {
    std::vector<std::string> values, ranges;
    if (refusal.point) {
        for (const auto& [name, value] : trials.grid.params(*refusal.point)) {
            values.push_back(fill("{}={}", name, shown_param(value)));
            const bool is_at_fault = value.text() && refusal.reason.text().contains(*value.text());
            if (is_at_fault && is_nearly_range(*value.text())) ranges.push_back(*value.text());
        }
    }
    Refusal reason = with_panel_axis(std::move(refusal.reason), trials).within(place);
    if (!values.empty()) reason = std::move(reason).noting(fill("while processing '{}'", joined(values, ", ")));
    if (!ranges.empty()) {
        reason = std::move(reason).noting(
            fill("`{}` is no range: write `5..10`, or `0.0..1.0:0.25` for steps that are not whole",
                 joined(ranges, "` and `")));
    }
    raise_spec_error(reason, written);
}

std::set<std::string> names_given(const Trials& trials) {
    std::set<std::string> names;
    for (const Subgrid& subgrid : trials.grid.subgrids()) {
        for (const auto& [name, value] : subgrid.params(0)) names.insert(name);
    }
    if (trials.panel_axis) names.insert(*trials.panel_axis);
    return names;
}

Ref optimize(Arguments& arguments) {
    const Asked asked(arguments);
    const std::optional<FoldSizes> folds = read_fold_sizes(asked.get<"walkforward">());
    check(asked, folds);
    const bool is_panel = asked.get<"panel">() != Py_None;
    Streams streams;
    if (is_panel) streams = read_panel(asked.get<"panel">());
    std::optional<Smoothing> smoothing = read_smoothing(asked);
    if (!is_panel) streams.bars.push_back(snapshots_from_sequence(asked.get<"snapshots">()));
    if (!streams.bars.empty()) warn_each(doubts_about_year(streams.bars.front(), asked.get<"bars_per_year">()));
    warn_each(doubts_about_rate(asked.get<"risk_free_rate">()));
    const Params params = params_of(asked.get<"params">());
    read_keyword("params", expect_no_axes(params));
    WrittenText written = written_text(asked.get<"text">(), asked.get<"base_dir">(), asked.get<"imports">(),
                                       asked.get<"import_root">());
    const Json document = load(asked, written);
    const std::optional<DocumentKind> kind =
        asked.get<"kind">() == "auto" ? detect_kind(document) : kind_named(asked.get<"kind">());
    Trials trials{
        document,
        kind.value_or(DocumentKind::single),
        read_grid(asked.get<"grid">(), params),
        streams.members(),
        is_panel,
        asked.get<"panel_axis">(),
        account_of(asked),
        {asked.get<"bars_per_year">(), asked.get<"risk_free_rate">(), asked.get<"seconds_per_bar">()}};
    if (asked.get<"jobs">().value_or(0) > 0) trials.most_threads = *asked.get<"jobs">();

    const auto found = [&]<class T, class E>(std::expected<T, E> result) {
        const char* place = !folds ? "optimize: " : is_panel ? "pooled walkforward: " : "walkforward: ";
        if (!result) raise_refused(place, std::move(result.error()), trials, written);
        if constexpr (!std::is_void_v<T>) return std::move(*result);
    };
    if (!kind) found(Status(refuse(fill("unknown strategy kind `{}`", asked.get<"kind">()))));
    warn_of_unread(names_given(trials), document, trials.kind);
    SweepSettings settings{
        found(find_metrics(asked.get<"metric_names">().value_or(std::vector<std::string>())))};
    const RankingRequest ranking{asked.get<"best_by">(), asked.get<"risk_aversion">(), std::move(smoothing),
                                 asked.get<"shrink">()};
    settings.best_by = found(ranking.read(trials.grid));

    SweepInterrupt interrupt;
    // What is refused there the search refuses, too.
    const auto doubts = run_watched(interrupt, [&] { return doubts_about(trials, interrupt.stop()); });
    if (doubts) warn_each(*doubts);
    const auto warn_of_choice = [&](std::size_t winner, const auto& choices) {
        warn_each(run_watched(interrupt,
                              [&] { return doubts_about_choice(trials, winner, choices, interrupt.stop()); }));
    };
    if (!folds) {
        settings.window = asked.get<"windowed">().value_or(0);
        Sweep ranked = found(run_watched(interrupt, [&] { return sweep(trials, settings, interrupt.stop()); }));
        warn_each(doubts_about(ranked));
        if (settings.best_by) warn_of_choice(ranked.rows.front(), ranked.choices);
        return new_object(SweepResult(std::move(ranked)));
    }
    WalkForward walk = found(run_watched(
        interrupt, [&] { return walk_forward(trials, settings.best_by, *folds, interrupt.stop()); }));
    warn_each(doubts_about(walk, settings.best_by));
    warn_of_choice(walk.folds.back().winner, walk.folds.back().choices);  // which goes on from here
    if (is_panel) return new_object(PanelWalkForwardResult(std::move(walk), settings.columns()));
    return new_object(WalkForwardResult(std::move(walk), settings.columns()));
}

}  // namespace

Functions optimize_functions() {
    return {function<"optimize", Asked::signature(), optimize>(
        "Try a strategy document with many values for what it leaves open, and rank what they earned.\n\n"
        "    rule = \"!ma_crossover {root: BTC, fast: !param FAST, slow: !param SLOW}\"\n"
        "    sweep = optimize(rule, snapshots, grid=[{\"FAST\": [5, 10], \"SLOW\": \"20..60:10\"}], best_by=\"sharpe\")\n"
        "    sweep.best.values, sweep.best.metrics[\"returns.total_pct\"]\n"
        "    load_spec(rule, params=sweep.best.params).run(PaperWallet(10_000.0), snapshots)\n\n"
        "`text` is a document as `load_spec` takes it, and `snapshots` are bars as its `run` takes them.\n"
        "In a dict of `grid`, lists and ranges are axes, and every value of one is combined with every\n"
        "value of the others; anything else stays. Further dicts add further blocks. `params` are values\n"
        "for all of them.\n\n"
        "- `best_by` names the metric to rank by, of `metric_names` or any other, such as \"sharpe\" or\n"
        "  \"drawdown.max_pct\": `help(evaluate_report)` lists them. With `windowed` bars each run is judged\n"
        "  window by window; a point with a value for less than half of them is not ranked. An amount of\n"
        "  money, such as \"final_equity\", counts what earlier windows have made, and \"total_pct\" doesn't.\n"
        "  `risk_aversion` is what a deviation between windows, or between the members of a panel,\n"
        "  costs a point: a whole run of a single stream has none. What `costs` took is told only where\n"
        "  these names ask for it, since it takes a second run of each point.\n"
        "  Who never lost a trade has no \"profit_factor\", \"payoff_ratio\" or \"kelly_fraction\", and ranks\n"
        "  last by them; \"total_pct\" ranks him, too.\n"
        "- A rule waits until the start of its averages no longer shows, an EMA of 200 for 692 bars. What\n"
        "  prices do meanwhile counts for the points that trade already. `!unstable` in the document\n"
        "  waives the wait.\n"
        "- `smooth` ranks each point by its neighbours, too: \"box:1\" by those one step away on every\n"
        "  axis, and \"triangle:2\" or \"gaussian:1\" the less the further away. `smooth_scale` says how\n"
        "  far apart values are (\"log\", or \"SLOW:linear\"), `smooth_min_support` from 0 to 1 how much\n"
        "  of a neighbourhood it takes.\n"
        "- `walkforward=(500, 100)` chooses on 500 bars and trades the choice on the 100 that follow,\n"
        "  over and over. A third number is a gap between them, in which nothing is held. Without `best_by`\n"
        "  every fold takes the first point of the grid, and one that has nothing to choose by stays with\n"
        "  the choice before. Where one fold follows another, what their choices hold differently is\n"
        "  traded, and costs what such a trade costs. No more is taken over than the account may hold, and\n"
        "  metrics of trades count it as bought at the last close before the window.\n"
        "- `panel` is a dict of several streams of bars in place of `snapshots`. One set of values is\n"
        "  chosen for all; with `shrink=True` each member may depart from it, as far as it has good\n"
        "  reason. What good reason is shows between windows, so a sweep wants `windowed`, too.\n"
        "  `panel_axis` names the placeholder that stands for each member's key, such as its symbol.\n"
        "  Members with less than half the bars of the median one have no say.\n"
        "- `cash`, `leverage`, `max_gross`, `margin_rate`, `maintenance_margin` and `costs` are those of\n"
        "  the account that each run opens, see `PaperWallet`. With 1.0 of `cash`, amounts are multiples of\n"
        "  it. Fixed fees, slippage by volume and very dear coins want the cash that you will trade with.\n\n"
        "`jobs` is the number of threads, or else as many as there are cores; the result is always the\n"
        "same.")};
}

}  // namespace torvex::python
