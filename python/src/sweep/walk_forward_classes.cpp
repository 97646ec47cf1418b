/*
 * Gives Python thin views of a walk-forward run, over one stream or over a panel. A result's
 * constructor moves the run into one shared, const WalkForward, then makes a small Python object
 * for each fold, and in a panel for each member, that holds the shared pointer and an index. The
 * getters, among them the templates Of and Whole for what both kinds have in common, look values
 * up through that index, and the class_row specializations at the end bind them to Python names.
 * As the pointer is shared, a fold that somebody keeps holds the entire run alive, even when its
 * result is gone.
 */
#include "python/src/sweep/walk_forward_classes.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "python/src/report/report_classes.h"
#include "python/src/sweep/results.h"
#include "python/src/sweep/score_classes.h"

namespace torvex::python {
namespace {

// --- folds ------------------------------------------------------------------------------------------------

// What both kinds of folds tell.
template <class Fold>
struct Of {
    // Two levels meet in these getters: the dot reaches the handle, with its index and the shared
    // walk, and the arrow reaches the FoldResult at walk->folds[fold]. So fold.fold is the
    // position in the run, while fold->winner is a point of the grid.
    static std::uint64_t number(const Fold& fold) { return fold.fold; }
    static Ref values(const Fold& fold) { return values_of(*fold.walk, fold->winner); }
    static Json params(const Fold& fold) { return fold.walk->grid.params(fold->winner); }
    static Ref in_sample(const Fold& fold) { return range(fold->range.in_sample); }
    static Ref out_of_sample(const Fold& fold) { return range(fold->range.out_of_sample); }
    // A fold has a smoothed key only if one was stored with it. Without one, this and support give
    // an empty MaybeReal and don't raise, so a caller can read both on any fold.
    static MaybeReal smoothed(const Fold& fold) { return fold->smoothed ? fold->smoothed->value : MaybeReal(); }
    static MaybeReal support(const Fold& fold) {
        return fold->smoothed ? fold->smoothed->support : MaybeReal();
    }

    // Takes the point separately from the fold, so that member_winners can ask for a point that
    // one member chose and not just for the fold's winner. The params of the point are looked up
    // by the names of the grid's columns.
    static Ref values_of(const WalkForward& walk, std::size_t point) {
        return values_in(walk.grid.columns(), walk.grid.params(point));
    }
    static Ref range(const BarRange& range) { return tuple_of(range.start, range.end); }
    static std::string written_ranges(const Fold& fold) {
        // The binding goes by position and not by name: it relies on the range having exactly two
        // parts, the in-sample one first. Bars 0 to 500 and 510 to 600 are written as "is=(0,
        // 500), oos=(510, 600)".
        const auto& [in_sample, out_of_sample] = fold->range;
        return fill("is=({}, {}), oos=({}, {})", in_sample.start, in_sample.end, out_of_sample.start,
                    out_of_sample.end);
    }
};

std::string write_fold(const WalkForwardFold& fold) {
    return fill("WalkForwardFold(fold={}, {})", fold.fold, Of<WalkForwardFold>::written_ranges(fold));
}
// A single stream has its documents at index 0. value() throws if the fold has no document there,
// unlike the panel's getters, which leave such a member out.
Metrics is_metrics(const WalkForwardFold& fold) { return fold->in_sample[0].value(); }
Metrics oos_metrics(const WalkForwardFold& fold) { return fold->out_of_sample[0].value(); }

// --- folds of a panel ---------------------------------------------------------------------------------------

// The documents of the members that have one.
Ref documents(const PanelFold& fold, const std::vector<std::optional<Metrics>>& of_members) {
    // The two lists grow together and skip the same members, so that index i means the same member
    // in both. With members A, B and C and no document for B, names is {A, C} and documents[1] is
    // that of C. Both only borrow: the names and the documents belong to the walk, which the fold
    // keeps alive during the call.
    std::vector<std::string_view> names;
    std::vector<const Metrics*> documents;
    for (std::size_t member = 0; member < of_members.size(); ++member) {
        if (!of_members[member]) continue;
        names.push_back(fold.walk->members[member]);
        documents.push_back(&*of_members[member]);
    }
    // The lambda returns by value, so each document is copied as it is asked for, and the walk's
    // own stays as it was.
    return dict_of(names, [&](std::size_t i) { return *documents[i]; });
}
Ref metrics_is(const PanelFold& fold) { return documents(fold, fold->in_sample); }
Ref metrics_oos(const PanelFold& fold) { return documents(fold, fold->out_of_sample); }

// Counts the members that have a document, which is the same test that documents() uses. The
// counts therefore agree with the lengths of metrics_is and metrics_oos as long as the member
// names are distinct.
std::size_t supported(const std::vector<std::optional<Metrics>>& of_members) {
    return std::ranges::count_if(of_members, [](const auto& metrics) { return metrics.has_value(); });
}
std::size_t is_support_members(const PanelFold& fold) { return supported(fold->in_sample); }
std::size_t oos_support_members(const PanelFold& fold) { return supported(fold->out_of_sample); }

// This is what the single fold stored; the getter named shrinkage further down reads the one of
// the whole run.
std::optional<PanelShrinkage> fold_shrinkage(const PanelFold& fold) { return fold->shrinkage; }

Ref member_winners(const PanelFold& fold) {
    // A member without a choice gets no entry, and if choices is empty the dict is too. With
    // choices {3, none, 5} the first member is mapped to the values of point 3 and the third to
    // those of point 5.
    Ref winners = Ref::owned(PyDict_New());
    for (std::size_t member = 0; member < fold->choices.size(); ++member) {
        if (!fold->choices[member]) continue;
        const Ref values = Of<PanelFold>::values_of(*fold.walk, *fold->choices[member]);
        // PyDict_SetItem takes references of its own, so the key, a temporary, and the values may
        // be let go after the call.
        checked(PyDict_SetItem(winners.get(), to_python(fold.walk->members[member]).get(), values.get()));
    }
    return winners;
}
Ref member_params(const PanelFold& fold) {
    // Hands over a function from member to grid point and not a list. It asks traded_by, as
    // departed does, whereas member_winners reads choices directly and leaves out members that
    // have none.
    return member_params_of(*fold.walk, [&](std::size_t member) { return fold->traded_by(member); });
}
std::vector<std::string> departed(const PanelFold& fold) {
    std::vector<std::string> departed;
    // Goes over choices and not over the panel's members: where a fold stored no choices, nobody
    // departed. A member whose own choice is the same point as the fold's winner doesn't count as
    // departed either, because points are compared and not whether a choice was made.
    for (std::size_t member = 0; member < fold->choices.size(); ++member) {
        if (fold->traded_by(member) != fold->winner) departed.push_back(fold.walk->members[member]);
    }
    return departed;
}
std::string write_panel_fold(const PanelFold& fold) {
    // The last pair is out-of-sample support over in-sample support, not over the size of the
    // panel. "members=3/4" says that three members have an out-of-sample document and four have an
    // in-sample one.
    return fill("PanelFold(fold={}, {}, members={}/{})", fold.fold, Of<PanelFold>::written_ranges(fold),
                oos_support_members(fold), is_support_members(fold));
}

// --- results ------------------------------------------------------------------------------------------------

template <class Result>
struct Whole {
    // Two lists go by the name of columns. The grid's are the names of the parameters that were
    // swept; the result's own are metrics, and Python sees those as metric_columns.
    static const std::vector<std::string>& columns(const Result& result) { return result.walk->grid.columns(); }
    static Ref metric_columns(const Result& result) { return pairs_of(result.columns); }
    static std::uint64_t is_bars(const Result& result) { return result.walk->sizes.in_sample; }
    static std::uint64_t oos_bars(const Result& result) { return result.walk->sizes.out_of_sample; }
    static std::uint64_t embargo_bars(const Result& result) { return result.walk->sizes.embargo; }
    static std::uint64_t prefix_skip(const Result& result) { return result.walk->clock.skipped(); }
    // Read from the first composite, for a panel as well, so the walk must have at least one. In a
    // panel this is the start of one member's account, not a sum over the members.
    static double cash(const Result& result) { return result.walk->composites.front().initial_equity; }
    static std::string written_sizes(const Result& result) {
        return fill("is={}, oos={}, embargo={}", is_bars(result), oos_bars(result), embargo_bars(result));
    }

    // Takes the properties of one class by value and puts the shared ones after them, so that both
    // result classes offer these under the same names. A name that a class passes in must not be
    // one of those below.
    static std::vector<Property> properties(std::vector<Property> own) {
        own.insert(own.end(),
                   {property<&Result::folds>("folds", "The folds as a list."),
                    property<columns>("columns", "The names of what was swept."),
                    property<metric_columns>("metric_columns", "The keys of the metrics, as pairs."),
                    property<is_bars>("is_bars", "How many bars each fold chose on."),
                    property<oos_bars>("oos_bars",
                                       "How many bars each fold then traded; the last goes on to the end."),
                    property<embargo_bars>("embargo_bars", "How many bars lie between the two."),
                    property<prefix_skip>(
                        "prefix_skip",
                        "The bars at the start that belong to no fold, because strategies of the grid\n"
                        "get ready there."),
                    property<cash>("cash", "What an account began with.")});
        return own;
    }
};

// The reference points into the shared walk and is good for as long as something holds it, as the
// result does. A single stream has one composite and one judged document, hence front() here and
// in the getters below.
const std::vector<double>& composite_equity(const WalkForwardResult& result) {
    return result.walk->composites.front().equity_curve;
}
std::vector<BarFill> composite_fills(const WalkForwardResult& result) {
    return result.walk->composites.front().fills;
}
Metrics composite_metrics(const WalkForwardResult& result) { return result.walk->judged.front(); }
std::string write_result(const WalkForwardResult& result) {
    return fill("WalkForwardResult(folds={}, {})", result.folds.size(),
                Whole<WalkForwardResult>::written_sizes(result));
}

// --- results of a panel -------------------------------------------------------------------------------------

const std::string& member(const MemberComposite& composite) {
    // One index serves three lists of the walk: members, composites and judged. They must stay in
    // the same order, or a name would come with another member's equity or metrics. The arrow of
    // MemberComposite covers the composites only, so the name and the metrics go through walk.
    return composite.walk->members[composite.member];
}
const std::vector<double>& equity(const MemberComposite& composite) { return composite->equity_curve; }
std::vector<BarFill> fills(const MemberComposite& composite) { return composite->fills; }
Metrics metrics(const MemberComposite& composite) { return composite.walk->judged[composite.member]; }
std::string write_composite(const MemberComposite& composite) {
    return fill("MemberComposite(member={}, bars={})", in_quotes(member(composite)),
                composite->equity_curve.size());
}

const std::vector<std::string>& members(const PanelWalkForwardResult& result) { return result.walk->members; }
// The full length of the clock. prefix_skip asks the same clock for the bars that it skipped.
std::uint64_t axis_len(const PanelWalkForwardResult& result) { return result.walk->clock.size(); }
std::optional<PanelShrinkage> shrinkage(const PanelWalkForwardResult& result) { return result.walk->shrinkage; }
std::optional<PanelBreadth> effective_breadth(const PanelWalkForwardResult& result) {
    return result.walk->breadth();
}

Ref departures(const PanelWalkForwardResult& result) {
    // A name enters the map when it is first counted, so members that never departed are missing
    // from the dict and don't show up with 0.
    std::map<std::string, std::uint64_t> counts;
    for (std::size_t fold = 0; fold < result.walk->folds.size(); ++fold) {
        // The inner braces fill the WalkForwardFold that a PanelFold derives from. This makes a
        // passing handle on the walk, without going through the Python objects in result.folds.
        for (const std::string& name : departed({{result.walk, fold}})) ++counts[name];
    }
    std::vector<std::pair<std::string, std::uint64_t>> most_first(counts.begin(), counts.end());
    // The map yields names in alphabetical order and a stable sort keeps that order among equal
    // counts. With A: 1, B: 3 and C: 1 the dict begins with B, then has A and C.
    std::ranges::stable_sort(most_first, std::greater(), &std::pair<std::string, std::uint64_t>::second);
    return dict_of(most_first | std::views::keys, [&](std::size_t i) { return most_first[i].second; });
}

Ref pooled(const PanelWalkForwardResult& result, Arguments& arguments) {
    const Result<Metric> metric = find_metric(arguments.take<std::string_view>());
    // raise has to leave the function, because the metric is read below without another check. The
    // message puts the method's name before the text of the lookup's error.
    if (!metric) raise(PyExc_ValueError, "pooled(): " + metric.error().text());
    std::vector<double> values;
    // Members whose composite lacks the metric are left out of the mean and don't count as zero.
    // If two of three have it, with 1.0 and 3.0, the mean is 2.0 and the tuple ends in 2, 3.
    for (const Metrics& composite : result.walk->judged) {
        if (composite[*metric]) values.push_back(*composite[*metric]);
    }
    const std::optional<MeanStd> together = mean_std(values);
    if (!together) return none();
    return tuple_of(together->mean, together->std, values.size(), result.walk->judged.size());
}

std::string write_panel_result(const PanelWalkForwardResult& result) {
    return fill("PanelWalkForwardResult(folds={}, members={}, {})", result.folds.size(), members(result).size(),
                Whole<PanelWalkForwardResult>::written_sizes(result));
}

}  // namespace

// The order of the members in the header matters: walk is initialized first and takes over the
// run. The parameter result has been moved from by then, so the body must count and index through
// walk.
WalkForwardResult::WalkForwardResult(WalkForward result, std::vector<Metric> columns)
    : walk(std::make_shared<const WalkForward>(std::move(result))), columns(std::move(columns)) {
    for (std::size_t fold = 0; fold < walk->folds.size(); ++fold) {
        folds.push_back(new_object(WalkForwardFold{walk, fold}));
    }
}
PanelWalkForwardResult::PanelWalkForwardResult(WalkForward result, std::vector<Metric> columns)
    : walk(std::make_shared<const WalkForward>(std::move(result))), columns(std::move(columns)) {
    for (std::size_t fold = 0; fold < walk->folds.size(); ++fold) {
        folds.push_back(new_object(PanelFold{{walk, fold}}));
    }
    // Made in the order of walk->members, so that the position in composites is also the member's
    // index in the walk.
    for (std::size_t member = 0; member < walk->members.size(); ++member) {
        composites.push_back(new_object(MemberComposite{walk, member}));
    }
}

template <>
const ClassRow& class_row<WalkForwardFold>() {
    using Fold = Of<WalkForwardFold>;
    // A static of the function: it is built on the first call, and later calls return the same
    // row. The reference therefore stays good until the program ends, which the other
    // specializations rely on in the same way.
    static const ClassRow row = {
        .name = "WalkForwardFold",
        .doc =
            "One fold's row in `WalkForwardResult`: the winning param combo, the\n"
            "IS / OOS bar ranges, and both metrics documents.",
        .properties =
            {property<Fold::number>("fold", "The number of the fold; the first is 0."),
             property<Fold::values>("values", "The values that won, by the names of the result's columns."),
             property<Fold::params>("params", "All that the winner sets, as `load_spec` takes it."),
             property<Fold::in_sample>("is_range", "The bars that the fold chose on, as `(start, end)`."),
             property<Fold::out_of_sample>("oos_range", "The bars that it then traded."),
             property<is_metrics>("is_metrics", "What the winner was worth on the bars that it was chosen on."),
             property<oos_metrics>("oos_metrics", "What it was worth on those that followed."),
             property<Fold::smoothed>("is_smoothed",
                                      "Under `smooth=`, the neighbourhood average of the winning row's IS\n"
                                      "ranking key — the value this fold was actually selected on."),
             property<Fold::support>("is_support", "The neighbourhood support behind `is_smoothed`.")},
        .slots = {repr<write_fold>()},
    };
    return row;
}

template <>
const ClassRow& class_row<WalkForwardResult>() {
    // A single stream has no overall winner, so reading best raises an AttributeError that carries
    // the advice given here. The slots are made from the folds vector and the function that writes
    // the result.
    static const ClassRow row = {
        .name = "WalkForwardResult",
        .doc =
            "The result of a walk-forward run (`torvex.optimize(..., walkforward=(is,\n"
            "oos))`). Carries per-fold winner rows, the stitched composite OOS equity\n"
            "curve, and the composite metrics document. Its folds become a frame like this:\n\n"
            "    pandas.DataFrame([{\"from\": bars.index[fold.oos_range[0]], **fold.values, **fold.oos_metrics[\"returns\"]}\n"
            "                      for fold in walk])",
        .properties = Whole<WalkForwardResult>::properties(
            {absent("best", "each fold has a choice of its own: `walk.folds[-1].params` is the newest"),
             property<composite_equity>(
                 "composite_equity", "What an account was worth that traded each fold's winner out of sample."),
             property<composite_fills>(
                 "composite_fills",
                 "What it filled. Where one fold follows another it trades what their winners hold\n"
                 "differently, at the closes before the first bar of the second."),
             property<composite_metrics>("composite_metrics",
                                         "The metrics of that account, as `evaluate_report` gives them.")}),
        .slots = list_slots<&WalkForwardResult::folds, write_result>(),
    };
    return row;
}

template <>
const ClassRow& class_row<PanelFold>() {
    using Fold = Of<PanelFold>;
    // The getters from Of are instantiated anew for PanelFold, since a property is bound to the
    // exact class of its object. The metrics have names of their own here, metrics_is and
    // metrics_oos, because they are dicts by member and not single documents.
    static const ClassRow row = {
        .name = "PanelFold",
        .doc =
            "One fold of a walk-forward over a panel. Its ranges are on the clock that the members share,\n"
            "so that it is the same span of time for each. A member without bars there is missing from its\n"
            "documents.",
        .properties =
            {property<Fold::number>("fold", "The number of the fold; the first is 0."),
             property<Fold::values>("values", "The winning parameter set, as `{axis: value}`."),
             property<Fold::params>("params", "All that the winner sets, as `load_spec` takes it."),
             property<Fold::in_sample>("is_range",
                                       "In-sample range on the panel's shared clock, `(start, end)`."),
             property<Fold::out_of_sample>("oos_range",
                                           "Post-embargo out-of-sample range on the panel's shared clock."),
             property<metrics_is>("metrics_is", "Per-member in-sample documents for the winning row."),
             property<metrics_oos>("metrics_oos", "Per-member out-of-sample documents for the winning row."),
             property<is_support_members>("is_support_members",
                                          "Members with bars in this fold's in-sample window."),
             property<oos_support_members>("oos_support_members",
                                           "Members with bars in this fold's out-of-sample window."),
             property<fold_shrinkage>(
                 "shrinkage",
                 "Under `shrink=`, whether the members wanted the same in this fold, as far as its\n"
                 "own bars tell."),
             property<member_winners>("member_winners", "Under `shrink=`, the values that each member traded."),
             property<member_params>(
                 "member_params",
                 "What `load_spec` takes to trade each member as the fold did, with its key where `panel_axis=`\n"
                 "wants it."),
             property<departed>("departed", "The members that traded other values than the fold's own."),
             property<Fold::smoothed>(
                 "is_smoothed",
                 "Under `smooth=`, the mean over the winner's neighbours that it was chosen by."),
             property<Fold::support>("is_support", "The neighbourhood support behind `is_smoothed`.")},
        .slots = {repr<write_panel_fold>()},
    };
    return row;
}

template <>
const ClassRow& class_row<MemberComposite>() {
    static const ClassRow row = {
        .name = "MemberComposite",
        .doc = "One panel member's stitched out-of-sample composite.",
        .properties = {property<member>("member", "The member's name."),
                       property<equity>("equity", "What its account was worth that traded out of sample."),
                       property<fills>("fills", "What that account filled."),
                       property<metrics>("metrics", "Its metrics, as `evaluate_report` gives them.")},
        .slots = {repr<write_composite>()},
    };
    return row;
}

template <>
const ClassRow& class_row<PanelWalkForwardResult>() {
    // Only the panel's result has a method, as pooled needs several composites to say anything.
    // The folds are what the slots are built on; the composites are reached by a property.
    static const ClassRow row = {
        .name = "PanelWalkForwardResult",
        .doc =
            "A walk-forward over a panel: a list of `PanelFold` objects, and what each member earned out\n"
            "of sample. There is no account that holds them all; a portfolio document describes one.",
        .methods = {method<"pooled", "metric", pooled>(
            "One metric over the members' composites: `(mean, std, defined, members)`, where `defined`\n"
            "counts the members that have it. None where no member has. A name that several sections\n"
            "have needs its section: `trades.total`.")},
        .properties = Whole<PanelWalkForwardResult>::properties(
            {property<members>("members", "The panel's member names, in order."),
             property<&PanelWalkForwardResult::composites>(
                 "composites", "One stitched out-of-sample composite per member, in panel order."),
             property<axis_len>("axis_len", "The length of the shared clock, on which the folds' ranges lie."),
             property<shrinkage>(
                 "shrinkage",
                 "Whether the members wanted the same over the whole run. It looks back on all folds, and\n"
                 "none of them chose by it."),
             property<departures>("departures",
                                  "How many folds each member departed from the panel's values in."),
             property<effective_breadth>(
                 "effective_breadth",
                 "How many independent members the composites' returns are worth, as a\n"
                 "`PanelBreadth`.")}),
        .slots = list_slots<&PanelWalkForwardResult::folds, write_panel_result>(),
    };
    return row;
}

}  // namespace torvex::python
