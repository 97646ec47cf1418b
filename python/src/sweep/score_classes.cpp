/*
 * Gives Python a table of scores, the split of its means into effects, and the records read out of
 * that split. Data runs from ScoreTable through decompose() to a Decomposition, whose summary is a
 * PanelShrinkage and whose selection_breadth is a PanelBreadth. The small functions take arguments
 * in the order of the call, hand them to the engine and turn what comes back into Python data; the
 * class_row functions at the end tie them to names and help texts. PanelBreadth and DemeanedScore
 * also behave as tuples of four, and their length, iteration, indexing, hash and equality must all
 * agree with the `tuple` overloads.
 */
#include "python/src/sweep/score_classes.h"

#include "base/fixed.h"

namespace torvex::python {
namespace {

// --- ScoreTable -------------------------------------------------------------------------------------------

ScoreTable make(Arguments& arguments) {
    // Each take moves on to the next argument, and C++ doesn't fix the order in which the
    // arguments of one call are evaluated. The row count is therefore taken in a statement of its
    // own; with both takes inside the call, rows and members could change places.
    const auto rows = arguments.take<std::uint64_t>();
    return ScoreTable(rows, arguments.take<std::uint64_t>());
}

// Works in two passes: the first compares the width of each row with that of row 0, the second
// pushes the values. Widths of 2, 2 and 3 end in a ValueError that names row 2, before any table
// is made.
ScoreTable from_cells(Arguments& arguments) {
    const auto cells = arguments.take<std::vector<std::vector<std::vector<double>>>>();
    // An empty outer sequence has no row 0 to ask, so it counts as having no members and gives a
    // table of 0 by 0.
    const std::size_t members = cells.empty() ? 0 : cells[0].size();
    for (std::size_t row = 0; row < cells.size(); ++row) {
        if (cells[row].size() == members) continue;
        raise(
            PyExc_ValueError,
            fill("ScoreTable.from_cells: row {} has {} members but row 0 has {} — every row must span the same "
                 "members; an unmeasured pair is an empty sequence, not a missing column",
                 row, cells[row].size(), members));
    }
    ScoreTable table(cells.size(), members);
    // An empty inner sequence pushes nothing, but its pair keeps its place in the table. The cells
    // [[[1.0, 1.2], []]] make 1 row and 2 members, with two pushes for pair (0, 0) and none for
    // (0, 1).
    for (std::size_t row = 0; row < cells.size(); ++row) {
        for (std::size_t member = 0; member < members; ++member) {
            for (const double value : cells[row][member]) table.push(row, member, value);
        }
    }
    return table;
}

void push(ScoreTable& table, Arguments& arguments) {
    const auto row = arguments.take<std::uint64_t>(), member = arguments.take<std::uint64_t>();
    table.push(row, member, arguments.take<double>());
}
// The whole sequence is converted before the first push, so a failure in the conversion leaves the
// table as it was.
void extend(ScoreTable& table, Arguments& arguments) {
    const auto row = arguments.take<std::uint64_t>(), member = arguments.take<std::uint64_t>();
    for (const double value : arguments.take<std::vector<double>>()) table.push(row, member, value);
}

// Hands on a reference into the table without a copy, so it must be used before the table goes or
// takes another value.
const std::vector<double>& cell(const ScoreTable& table, Arguments& arguments) {
    const auto row = arguments.take<std::uint64_t>();
    return table.cell(row, arguments.take<std::uint64_t>());
}
// A pair without values has no mean, and MaybeReal carries that to Python as None, which can't be
// mistaken for a mean of 0.
MaybeReal cell_mean(const ScoreTable& table, Arguments& arguments) {
    const auto row = arguments.take<std::uint64_t>();
    return table.cell_mean(row, arguments.take<std::uint64_t>());
}

// `populated` counts pairs and `observations` counts values: three values for a single pair show
// as populated=1 and observations=3.
std::string write_table(const ScoreTable& table) {
    return fill("ScoreTable(rows={}, members={}, populated={}, observations={})", table.rows(), table.members(),
                table.populated(), table.observations());
}

// --- PanelDecomposition -----------------------------------------------------------------------------------

// A list for each row, of a value for each member.
Ref nested(const Surface& surface) {
    // Rows are the outer lists and members the inner ones, so a surface of 3 rows and 2 members
    // becomes three lists of two. New lists are made on each read, and changing them in Python
    // leaves the fit alone.
    return list_of(surface.rows(), [&](std::size_t row) {
        return list_of(surface.members(),
                       [&](std::size_t member) { return to_python(surface.at(row, member)); });
    });
}

// Asks the fit for the surface on each read, whereas `demeaned` and `interactions` are fields that
// the fit holds. The surface lives only in this function, so `nested` has to copy it into Python
// objects before the return.
Ref shrunk(const Decomposition& fit) {
    const std::optional<Surface> surface = fit.shrunk();
    return surface ? nested(*surface) : none();
}
Ref demeaned(const Decomposition& fit) { return nested(fit.demeaned); }
Ref interactions(const Decomposition& fit) { return nested(fit.interactions); }

// An unset disagreement is written as None to keep it apart from 0, which says that the members
// want the same.
std::string shown_disagreement(const PanelShrinkage& shrinkage) {
    return shrinkage.disagreement ? fixed(*shrinkage.disagreement, 3) : "None";
}
// The counts come from the summary, so they are of the rows and members that have any value. A
// table of 5 rows of which one was never filled shows rows=4.
std::string write_fit(const Decomposition& fit) {
    return fill("PanelDecomposition(disagreement={}, cells={}, rows={}, members={})",
                shown_disagreement(fit.summary), fit.summary.cells, fit.summary.live_rows,
                fit.summary.live_members);
}

// Yes or no is spelled True or False, as Python writes it, to fit the other values in the line.
std::string write_shrinkage(const PanelShrinkage& shrinkage) {
    return fill("PanelShrinkage(disagreement={}, support={}, cells={}, parameter_matters={}, verdict=\"{}\")",
                shown_disagreement(shrinkage), fixed(shrinkage.support, 2), shrinkage.cells,
                shrinkage.parameter_matters() ? "True" : "False", shrinkage.verdict());
}

// --- records that behave as tuples ------------------------------------------------------------------------

Ref tuple(const PanelBreadth& breadth) {
    // This order is what callers unpack by, and indexing, hashing and comparing follow it too. A
    // field put in between shifts those after it, and a fifth one would also need a new count in
    // `four`.
    return tuple_of(breadth.effective, breadth.mean_correlation, breadth.members, breadth.pairs);
}
Ref tuple(const DemeanedScore& score) { return tuple_of(score.mean, score.std, score.defined, score.members); }

// The Shared object is a temporary that lasts until the end of the statement, so it is still there
// while the record's fields are copied into the tuple.
template <class Record>
Ref tuple_at(PyObject* self) {
    return tuple(*Shared<Record>(self));
}
// The key is left to Python's own tuple, which brings negative positions, slices and the
// IndexError for a position out of range. For a PanelBreadth, record[-1] is `pairs`, and
// record[1:3] is a plain tuple of `mean_correlation` and `members`.
template <class Record>
PyObject* item(PyObject* self, PyObject* key) {
    return Ref::owned(PyObject_GetItem(tuple_at<Record>(self).get(), key)).release();
}
// Python requires equal objects to have equal hashes. Since `compare` finds a record equal to a
// plain tuple of the same values, the hash must be that tuple's own, or a dict could fail to find
// one by the other.
template <class Record>
Py_hash_t hash(PyObject* self) {
    return PyObject_Hash(tuple_at<Record>(self).get());
}
// Only the values count, so a record equals a plain tuple that holds the same four. For two
// records a and b, the tuple of a doesn't know b's type and declines; Python then asks b with the
// sides swapped, and b's tuple is laid beside that of a.
template <class Record>
PyObject* compare(PyObject* self, PyObject* other, int operation) {
    // NotImplemented, rather than an error, lets Python ask the other operand first. If that
    // declines too, <, <=, > and >= raise a TypeError, since records have no order here.
    if (operation != Py_EQ && operation != Py_NE) return Ref::to(Py_NotImplemented).release();
    return Ref::owned(PyObject_RichCompare(tuple_at<Record>(self).get(), other, operation)).release();
}
// Has to equal the length of what both `tuple` overloads make: len() comes from this constant,
// while iteration runs over the tuple itself.
template <class Record>
std::size_t four(const Record&) {
    return 4;
}
// Iteration is what Python unpacks by, so `mean, std, defined, members = score` rests on this.
template <class Record>
Ref items(const Record& record) {
    return tuple(record);
}
// Comparison and hash belong together, because a type that defines comparison alone becomes
// unhashable in Python. Indexing uses the mapping slot, which receives the key as an object and so
// can take a slice, where the sequence slot would receive only an integer.
template <class Record, auto write>
std::vector<PyType_Slot> tuple_slots() {
    return {repr<write>(),
            length<four<Record>>(),
            iterator<items<Record>>(),
            slot<item<Record>>(Py_mp_subscript),
            slot<hash<Record>>(Py_tp_hash),
            slot<compare<Record>>(Py_tp_richcompare)};
}

std::string write_breadth(const PanelBreadth& breadth) {
    return fill("PanelBreadth(effective={}, mean_correlation={}, members={}, pairs={})",
                fixed(breadth.effective, 4), fixed(breadth.mean_correlation, 4), breadth.members,
                breadth.pairs);
}
std::string write_demeaned(const DemeanedScore& score) {
    return fill("DemeanedScore(mean={}, std={}, defined={}, members={})", fixed(score.mean, 4),
                fixed(score.std, 4), score.defined, score.members);
}

}  // namespace

// The row is a local static, made at the first call and the same object ever after, so the
// reference stays valid. The example in its text has 3 rows and 2 members, thus 6 pairs, which is
// just enough for decompose(); with two values a pair, that makes 12 observations and 6 replicated
// cells.
template <>
const ClassRow& class_row<ScoreTable>() {
    static const ClassRow row = {
        .name = "ScoreTable",
        .doc =
            "One metric of many parameter sets (rows) on many instruments (members), each pair measured\n"
            "once or several times. `decompose()` tells whether the members want the same parameters.\n\n"
            "    fast = [[1.0, 1.2], [0.7, 0.6]]      # the Sharpe ratios of gold and silver, in two years each\n"
            "    slow, slower = [[0.4, 0.1], [0.9, 1.1]], [[0.8, 0.9], [0.2, 0.4]]\n"
            "    table = ScoreTable.from_cells([fast, slow, slower])\n"
            "    table.decompose().summary.verdict\n\n"
            "`optimize(panel=..., shrink=True)` makes such a table of a sweep; this class is for scores\n"
            "from anywhere. Several values for a pair, such as those of different years, show how much is\n"
            "chance.",
        .constructor = constructor<"rows, members", make>(),
        .methods =
            {builder<"from_cells", "cells", from_cells>(
                 "The table of nested sequences: `cells[row][member]` lists what was measured for the pair."),
             method<"push", "row, member, value", push>(
                 "Add what was measured once. No number, or a pair outside the table, is passed over."),
             method<"extend", "row, member, values", extend>("Add several values of one pair."),
             method<"cell", "row, member", cell>("The values of a pair."),
             method<"cell_mean", "row, member", cell_mean>("Their mean, or None without any."),
             method<"decompose", "", &ScoreTable::decompose>(
                 "Tell the effects of rows and members apart, as a `PanelDecomposition`. None where the\n"
                 "table has too little for that: it takes 6 pairs, 2 rows and 2 members at least.")},
        .properties =
            {property<&ScoreTable::rows>("rows", "How many parameter sets it has."),
             property<&ScoreTable::members>("members", "How many instruments it has."),
             property<&ScoreTable::populated>("populated", "How many pairs have any value."),
             property<&ScoreTable::observations>("observations", "How many values there are in all."),
             property<&ScoreTable::replicated_cells>(
                 "replicated_cells",
                 "How many pairs have several values. Without any, disagreement can't be told from noise.")},
        .slots = {repr<write_table>()},
    };
    return row;
}

// Surfaces pass through the functions above to become nested lists, while the summary and the
// effects are bound directly. The parts add up to the mean of a pair: with a grand mean of 1.0, a
// row effect of 0.25 and a member effect of 0.125, a pair whose mean is 1.5 has an interaction of
// 0.125.
template <>
const ClassRow& class_row<Decomposition>() {
    static const ClassRow row = {
        .name = "PanelDecomposition",
        .doc =
            "Scores as the sum of a grand mean, an effect of the row, one of the member, and what the two have\n"
            "with each other. `ScoreTable.decompose()` makes it.",
        .properties =
            {property<&Decomposition::summary>("summary", "What it comes to, as a `PanelShrinkage`."),
             property<shrunk>(
                 "shrunk",
                 "`shrunk[row][member]`: what each member chooses its own row by, the best of its column.\n"
                 "It keeps as much of a member's own opinion as is more than noise. None where noise was\n"
                 "not measured."),
             property<demeaned>("demeaned",
                                "`demeaned[row][member]`: the means without the members' own levels."),
             property<&Decomposition::grand_mean>("grand_mean", "The mean of all pairs."),
             property<&Decomposition::row_effects>("row_effects",
                                                   "One a row, as a distance from the grand mean."),
             property<&Decomposition::member_effects>("member_effects", "The same for each member."),
             property<interactions>("interactions",
                                    "`interactions[row][member]`: what the effects leave over."),
             property<selection_breadth>(
                 "selection_breadth",
                 "How many independent searches it comes to that each member chooses for\n"
                 "itself, as a `PanelBreadth`.")},
        .slots = {repr<write_fit>()},
    };
    return row;
}

// `disagreement` and `residual_variance` can be None, so callers have to test for that before they
// compare or calculate. None is no small value here: a disagreement of 0 is a finding, None is the
// lack of one.
template <>
const ClassRow& class_row<PanelShrinkage>() {
    static const ClassRow row = {
        .name = "PanelShrinkage",
        .doc = "Whether the members of a panel want the same parameters. `verdict` says it in words.",
        .properties =
            {property<&PanelShrinkage::disagreement>(
                 "disagreement",
                 "The share of the members' differences that is more than noise: from 0, where all want\n"
                 "the same, to 1, where each is a case of its own. None where nothing was measured twice,\n"
                 "which says nothing."),
             property<&PanelShrinkage::parameter_matters>("parameter_matters",
                                                          "Whether the parameters move the metric at all."),
             property<&PanelShrinkage::verdict>("verdict", "What it comes to, in a sentence."),
             property<&PanelShrinkage::support>("support",
                                                "The share of the pairs that were measured several times."),
             property<&PanelShrinkage::cells>("cells", "How many pairs it rests on."),
             property<&PanelShrinkage::live_rows>("live_rows", "How many parameter sets have any value."),
             property<&PanelShrinkage::live_members>("live_members", "How many members have any value."),
             property<&PanelShrinkage::row_variance>(
                 "row_variance", "How far the parameters move the score, the same for all members."),
             property<&PanelShrinkage::member_variance>("member_variance",
                                                        "How far the members' own levels lie apart."),
             property<&PanelShrinkage::interaction_variance>(
                 "interaction_variance", "How far the members differ in what parameters do to them."),
             property<&PanelShrinkage::residual_variance>("residual_variance",
                                                          "The noise; None where unknown."),
             property<&PanelShrinkage::mean_replicates>("mean_replicates",
                                                        "How many values a pair has on average."),
             property<&PanelShrinkage::is_balanced>("balanced", "Whether every pair was measured.")},
        .slots = {repr<write_shrinkage>()},
    };
    return row;
}

// The same four values are offered by name and by position. breadth.pairs and breadth[3] agree
// because the tuple keeps to the order that the text promises, so text, tuple and properties have
// to change together.
template <>
const ClassRow& class_row<PanelBreadth>() {
    static const ClassRow row = {
        .name = "PanelBreadth",
        .doc =
            "How many independent cases a panel is worth: thirty members that move together are hardly more than\n"
            "one. Unpacks as `effective, mean_correlation, members, pairs`.",
        .properties = {property<&PanelBreadth::effective>("effective", "The number of independent cases."),
                       property<&PanelBreadth::mean_correlation>("mean_correlation",
                                                                 "Over all pairs of members."),
                       property<&PanelBreadth::members>("members", "Those with enough data to be correlated."),
                       property<&PanelBreadth::pairs>("pairs", "Those that could be correlated.")},
        .slots = tuple_slots<PanelBreadth, write_breadth>(),
    };
    return row;
}

// `defined` may be less than `members`: a row with values for 3 of 5 members has defined=3 and
// members=5, and its mean is over the 3.
template <>
const ClassRow& class_row<DemeanedScore>() {
    static const ClassRow row = {
        .name = "DemeanedScore",
        .doc =
            "A row's score over the members of a panel, once each member's own level is taken away. Unpacks as\n"
            "`mean, std, defined, members`.",
        .properties = {property<&DemeanedScore::mean>("mean", "The mean over the members."),
                       property<&DemeanedScore::std>("std", "Their standard deviation."),
                       property<&DemeanedScore::defined>("defined", "The members that have a value here."),
                       property<&DemeanedScore::members>("members", "All members of the panel.")},
        .slots = tuple_slots<DemeanedScore, write_demeaned>(),
    };
    return row;
}

}  // namespace torvex::python
