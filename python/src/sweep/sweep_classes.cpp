/*
 * Shows the result of a parameter search to Python as a list of row objects. SweepResult takes
 * over the engine's Sweep, makes one SweepRow for each ranked point and moves that point's
 * judgement into it; what all rows have in common sits in one RowHeads that they share. The
 * functions for a row read its judgement against those heads, by matching positions. The functions
 * for the whole read what stays in the Sweep: grid, members, choices, settings and the order of
 * its points.
 */
#include "python/src/sweep/sweep_classes.h"

#include <ranges>

#include "python/src/sweep/results.h"
#include "python/src/sweep/score_classes.h"

namespace torvex::python {
namespace {

// What only some sweeps have of each point or member.
template <class T>
T of_place(const std::vector<T>& values, std::size_t place) {
    // An empty vector means that the sweep has nothing of this kind, and every place then gives a
    // default value. One that isn't empty must reach up to `place`, as nothing checks it here.
    return values.empty() ? T() : values[place];
}

// --- SweepRow ---------------------------------------------------------------------------------------------

bool is_pooled(const SweepRow& row) { return !row.heads->members.empty(); }
// The outer places of `windows` are members, and a sweep without a panel keeps its only list at
// place 0.
bool is_windowed(const SweepRow& row) { return !row.judgement.windows.empty(); }

// Has an entry for every column of the sweep, whereas `params` has just what the point sets. With
// columns a and b and a point that sets a to 3, this gives {a: 3, b: None} and `params` gives {a:
// 3}.
RefTo<"dict"> values(const SweepRow& row) { return values_in(row.heads->names, row.point.params()); }
Json params(const SweepRow& row) { return row.point.params(); }

// `keys` and `columns` run in step, so position i of the dict is the metric columns[i]. A metric
// without a pooled value keeps its key, with None, and so all rows of a sweep have the same keys.
RefTo<"dict"> metrics(const SweepRow& row) {
    return dict_of(row.heads->keys, [&](std::size_t i) {
        const auto pooled = row.judgement.pooled(row.heads->columns[i]);
        return pooled ? MaybeReal(pooled->value.mean) : MaybeReal();
    });
}
// None as a whole means that there was no panel; None under a key means that this metric has no
// pooled value. A metric that 3 of 5 members have gives (3, 5).
Ref metrics_support(const SweepRow& row) {
    if (!is_pooled(row)) return none();
    return dict_of(row.heads->keys, [&](std::size_t i) {
        const auto pooled = row.judgement.pooled(row.heads->columns[i]);
        return pooled ? tuple_of(pooled->defined, pooled->members) : none();
    });
}

// The documents of a member's windows, as far as they were kept. Whoever reads them all finds the same sections in
// each, whether anything happened there or not.
Ref windows_of(const SweepRow& row, std::size_t member) {
    // The values of all windows lie in one flat list, window after window, each with one value per
    // column. With 3 columns, 12 values are 4 windows, and column 1 of window 2 is at 2 * 3 + 1 =
    // 7. This needs at least one column.
    const std::vector<Metric>& columns = row.heads->window_columns;
    const std::vector<MaybeReal>& values = row.judgement.windows[member];
    return list_of(values.size() / columns.size(), [&](std::size_t window) {
        Metrics document;
        for (std::size_t i = 0; i < columns.size(); ++i) {
            document[columns[i]] = values[window * columns.size() + i];
        }
        // Copies the sections out of a temporary that is gone after this statement, which also
        // makes them free to be added to.
        Json::Object sections = *save(document).object();
        // try_emplace adds an empty section only where there is none, so those with values stay as
        // they are. Cost metrics are left out and call for no section of their own.
        for (const Metric metric : columns) {
            if (!is_cost(metric)) sections.try_emplace(std::string(metric.row().section()), Json::Object());
        }
        return to_python(Json(std::move(sections)));
    });
}
// Documents lie in the order of the heads' members, which is how a name finds its own.
Ref metrics_panel(const SweepRow& row) {
    if (!is_pooled(row)) return none();
    return dict_of(row.heads->members, [&](std::size_t i) { return row.judgement.documents[i]; });
}
// Needs both a panel and windows. It and `metrics_windowed` are never both set for a row, since
// one asks for a panel and the other for none.
Ref metrics_panel_windowed(const SweepRow& row) {
    if (!is_pooled(row) || !is_windowed(row)) return none();
    return dict_of(row.heads->members, [&](std::size_t i) { return windows_of(row, i); });
}
// Without a panel there are no member names to go by, and the only list of windows is at place 0.
Ref metrics_windowed(const SweepRow& row) {
    return is_pooled(row) || !is_windowed(row) ? none() : windows_of(row, 0);
}

MaybeReal smoothed(const SweepRow& row) { return row.smoothed.value; }
MaybeReal support(const SweepRow& row) { return row.smoothed.support; }

// Bar 0 is a valid answer, and Python counts 0 as false. `ruined` therefore asks whether there is
// a bar at all: ruin at bar 0 gives ruin_bar 0 and ruined True.
std::optional<std::uint64_t> ruin_bar(const SweepRow& row) { return row.judgement.ruin_bar(); }
bool ruined(const SweepRow& row) { return ruin_bar(row).has_value(); }

// Both counts come from the shared heads, so all rows of a sweep look the same here.
std::string write_row(const SweepRow& row) {
    return fill("SweepRow(axes={}, metrics={})", row.heads->names.size(), row.heads->columns.size());
}

// --- Sweep ------------------------------------------------------------------------------------------------

const std::vector<std::string>& columns(const SweepResult& result) { return result.heads->names; }
Ref metric_columns(const SweepResult& result) { return pairs_of(result.heads->columns); }

// The order of the rows is a ranking only under `best_by`; without it the first row is merely the
// first, and None is returned. Otherwise this is the very object that stands first in `rows`.
Ref best(const SweepResult& result) {
    return result.sweep.settings.best_by && !result.rows.empty() ? result.rows.front() : none();
}

// The members that chose a point, with their names.
std::vector<std::pair<std::string_view, std::size_t>> choices_of(const Sweep& sweep) {
    // The names are views into sweep.members and hold only as long as the sweep does.
    std::vector<std::pair<std::string_view, std::size_t>> choices;
    for (std::size_t member = 0; member < sweep.choices.size(); ++member) {
        // Members without a choice are skipped, so a position in the result is no member number:
        // if the second of three chose nothing, position 1 is the third member.
        if (sweep.choices[member]) choices.emplace_back(sweep.members[member], *sweep.choices[member]);
    }
    return choices;
}
// The names and the lookup by i both go through `choices`, which keeps each name with its own
// point even where members were skipped.
Ref member_winners(const SweepResult& result) {
    const auto choices = choices_of(result.sweep);
    return dict_of(choices | std::views::keys, [&](std::size_t i) {
        return values_in(columns(result), result.sweep.grid.params(choices[i].second));
    });
}
std::vector<std::string_view> departed(const SweepResult& result) {
    const Sweep& sweep = result.sweep;
    std::vector<std::string_view> departed;
    for (const auto& [member, point] : choices_of(sweep)) {
        // Compares the values that points set, not their numbers, so a member that chose another
        // point with the same values hasn't departed. The first row is read only once some member
        // has a choice.
        if (sweep.grid.params(point) != sweep.grid.params(sweep.rows.front())) departed.push_back(member);
    }
    return departed;
}
Ref member_params(const SweepResult& result) {
    const Sweep& sweep = result.sweep;
    // Without a ranking the first row is no recommendation, so there is nothing to trade and the
    // dict is empty.
    if (!sweep.settings.best_by) return Ref::owned(PyDict_New());
    return member_params_of(sweep, [&](std::size_t member) {
        // A member without a choice of its own, or a sweep without choices at all, falls back on
        // the best row's point.
        return of_place(sweep.choices, member).value_or(sweep.rows.front());
    });
}

std::optional<std::size_t> plateau(const SweepResult& result) { return result.sweep.plateau; }
std::optional<PanelShrinkage> shrinkage(const SweepResult& result) { return result.sweep.shrinkage; }
// Tells what was asked for, not what came of it: it can be true where no member has a choice.
bool shrunk(const SweepResult& result) {
    return result.sweep.settings.best_by && result.sweep.settings.best_by->shrink;
}
// Passes on only the `effective` number of the breadth, and None where the sweep has no such
// measure.
std::optional<double> independent_searches(const SweepResult& result) {
    const std::optional<PanelBreadth>& searches = result.sweep.searches;
    return searches ? std::optional(searches->effective) : std::nullopt;
}

std::string write_sweep(const SweepResult& result) {
    return fill("Sweep(rows={}, columns={})", result.rows.size(), columns(result).size());
}

}  // namespace

// Holds copies of the sweep's names and columns, so a row that Python keeps can still be read
// after the sweep is gone.
RowHeads::RowHeads(const Sweep& sweep)
    : names(sweep.grid.columns()),
      columns(sweep.settings.columns()),
      window_columns(sweep.settings.window_columns()),
      members(sweep.members) {
    // Filled from `columns` in the same order, which is what lets keys[i] name columns[i].
    for (const Metric metric : columns) keys.push_back(to_python(metric.row().key));
}

// The heads are built from the member `sweep`, as `found` has been moved from by then. Members are
// initialised in the order of their declaration, so `sweep` has to be declared before `heads`.
SweepResult::SweepResult(Sweep found)
    : sweep(std::move(found)), heads(std::make_shared<const RowHeads>(sweep)) {
    // sweep.rows holds point numbers in the order of the result, while judgements, smoothed and
    // demeaned are indexed by point. For {2, 0, 1}, the first row gets judgements[2]. As
    // judgements are moved out, a point must not be listed twice.
    for (const std::size_t point : sweep.rows) {
        rows.push_back(new_object(SweepRow{heads, sweep.grid.point(point), std::move(sweep.judgements[point]),
                                           of_place(sweep.smoothed, point), of_place(sweep.demeaned, point)}));
    }
    // The rows now own what they need of these three. Whatever reads the sweep later has to go to
    // a row for them, while grid, choices and the rest stay in place.
    sweep.judgements = {};
    sweep.smoothed = {};
    sweep.demeaned = {};
}

// `smoothed` and `support` are two parts of one field, so both come from the same neighbourhood.
// Where the sweep has no smoothing, they are read from the default that of_place gave.
template <>
const ClassRow& class_row<SweepRow>() {
    static const ClassRow row = {
        .name = "SweepRow",
        .doc = "One set of values of a `Sweep`, and what it was worth.",
        .properties =
            {property<smoothed>(
                 "smoothed",
                 "Under `smooth=`, the mean of the ranking metric over the row's neighbours: what it was\n"
                 "ranked by. None where it has no value itself, or too few neighbours with one."),
             property<ruin_bar>(
                 "ruin_bar",
                 "The first bar that ended with nothing left, or None. A ruined row is never the best."),
             property<ruined>("ruined", "Whether there is such a bar."),
             property<support>(
                 "support",
                 "Under `smooth=`, how much of a full neighbourhood was there: 1 for a row in the midst of\n"
                 "others, less at an edge."),
             property<&SweepRow::demeaned>(
                 "demeaned",
                 "The score over a panel once each member's own level is taken away, as a\n"
                 "`DemeanedScore`."),
             property<params>(
                 "params",
                 "All that the row sets, as `load_spec` takes it: `load_spec(text, params=row.params)`\n"
                 "trades what the row did."),
             property<values>(
                 "values",
                 "The values by the names of the sweep's columns, to compare rows; None where it has none."),
             property<metrics>(
                 "metrics",
                 "The metrics, by their keys. Those of several windows or members are means over all that\n"
                 "have them."),
             property<metrics_panel>("metrics_panel", "Of a panel, the document of each member's run."),
             property<metrics_panel_windowed>(
                 "metrics_panel_windowed",
                 "Of a panel with `windowed=`, what `metrics_windowed` has, for each member."),
             property<metrics_support>(
                 "metrics_support", "Of a panel, how many members have each metric, and how many there are."),
             property<metrics_windowed>(
                 "metrics_windowed",
                 "With `windowed=`, the document of each window, with the metrics that `best_by=` and\n"
                 "`metric_names=` name; with all where neither was given. An amount of money has beside it\n"
                 "what the window began with.")},
        .slots = {repr<write_row>()},
    };
    return row;
}

// Length, iteration and indexing all go to `rows`, so sweep[0] and sweep.rows[0] are the same
// object. The two `absent` entries pair a name with a hint at what to use in its place.
template <>
const ClassRow& class_row<SweepResult>() {
    static const ClassRow row = {
        .name = "Sweep",
        .doc =
            "What `optimize` found: a list of `SweepRow` objects, the best first where it was asked to\n"
            "rank them. They become a frame like this:\n\n"
            "    pandas.DataFrame([{**row.values, **row.metrics} for row in sweep])\n\n"
            "The best of many is always too good to be true. What speaks for it is `plateau`, and what\n"
            "`optimize` finds with `walkforward=`.",
        .properties =
            {property<columns>("columns", "The names of what differs between the rows."),
             property<metric_columns>("metric_columns",
                                      "The keys of the metrics that each row tells, as pairs."),
             property<&SweepResult::rows>("rows", "The rows as a list."),
             property<best>("best", "The first row, or None without `best_by=`."),
             absent("best_params", "`sweep.best.params` is what the best row sets"),
             absent("to_frame",
                    "`pandas.DataFrame([row.params | row.metrics for row in sweep.rows])` makes one"),
             property<member_winners>(
                 "member_winners",
                 "Under `shrink=`, the values that each member of the panel would choose itself."),
             property<member_params>(
                 "member_params",
                 "Of a ranked panel, what `load_spec` takes to trade each member: the values that it would\n"
                 "choose under `shrink=`, or else the best row's, and its key where `panel_axis=` wants it."),
             property<shrinkage>("shrinkage",
                                 "Of a panel, whether its members want the same, as a `PanelShrinkage`."),
             property<plateau>(
                 "plateau",
                 "Under `smooth=`, how many rows lie side by side within 5% of the best. A single one is\n"
                 "an accident of these bars."),
             property<departed>("departed", "The members that would choose other values than the best row's."),
             property<shrunk>("shrunk", "Whether it ran with `shrink=`."),
             property<independent_searches>(
                 "independent_searches",
                 "Under `shrink=`, how many independent searches the members' own choices\n"
                 "amount to: 1 where all agree.")},
        .slots = list_slots<&SweepResult::rows, write_sweep>(),
    };
    return row;
}

}  // namespace torvex::python
