// How the arguments of `optimize` may be written.
#include "python/src/feed/input.h"
#include "python/src/sweep/optimize.h"
#include "python/src/toolkit/json.h"

namespace torvex::python {
namespace {

// A key names a member, and is what a placeholder stands for.
Json panel_key(PyObject* key) {
    Json value;
    try {
        value = py_to_json(key);
    } catch (const PythonError&) {
        discard_exception();
    }
    if (!value.is_null() && !value.list() && !value.object()) return value;
    raise(PyExc_TypeError,
          "`panel=` mapping keys must be str, int, float or bool — the key labels the member *and* is what "
          "`panel_axis=` substitutes for its `!param`, so it has to be a value a document can hold");
}

void expect_names(const std::vector<std::string>& names) {
    if (names.empty()) raise(PyExc_ValueError, "`panel=` is empty — pooling needs at least one member");
    std::set<std::string_view> seen;
    for (const std::string& name : names) {
        if (seen.insert(name).second) continue;
        raise(PyExc_ValueError,
              fill("`panel=` has two members named `{}` — member names label the pooled support "
                   "counts, so they have to be distinct",
                   name));
    }
}

}  // namespace

std::vector<PanelMember> Streams::members() const {
    std::vector<PanelMember> members;
    for (std::size_t i = 0; i < bars.size(); ++i) {
        const bool is_panel = !names.empty();
        members.push_back({is_panel ? names[i] : "", Market(bars[i]), is_panel ? keys[i] : Json()});
    }
    return members;
}

Streams read_panel(PyObject* panel) {
    Streams streams;
    const auto add = [&](Json key, PyObject* bars) {
        streams.names.push_back(key.text() ? *key.text() : key.write());
        streams.keys.push_back(std::move(key));
        streams.bars.push_back(snapshots_from_sequence(bars));
    };
    if (PyDict_Check(panel)) {
        const auto entries = From<Entries>::convert(panel);
        while (const Ref entry = next_item(entries.iterator)) {
            add(panel_key(PyTuple_GetItem(entry.get(), 0)), PyTuple_GetItem(entry.get(), 1));
        }
    } else if (const Ref iterator = iterator_over(panel)) {
        while (const Ref bars = next_item(iterator)) add(fill("member[{}]", streams.bars.size()), bars.get());
    } else {
        raise(PyExc_TypeError,
              "`panel=` expected a mapping of name -> snapshots, or a sequence of snapshot streams");
    }
    expect_names(streams.names);
    return streams;
}

std::optional<FoldSizes> read_fold_sizes(PyObject* walkforward) {
    if (walkforward == Py_None) return std::nullopt;
    std::vector<std::uint64_t> sizes;
    try {
        const Ref iterator = Ref::owned(PyObject_GetIter(walkforward));
        while (const Ref item = next_item(iterator)) sizes.push_back(From<std::uint64_t>::convert(item.get()));
    } catch (const PythonError&) {
        discard_exception();
        raise(PyExc_ValueError,
              "`walkforward` must be a 2- or 3-tuple of positive ints: (is, oos) or (is, oos, embargo)");
    }
    if (sizes.size() != 2 && sizes.size() != 3) {
        raise(PyExc_ValueError, fill("`walkforward` expects 2 or 3 ints (got {})", sizes.size()));
    }
    return FoldSizes{sizes[0], sizes[1], sizes.size() == 3 ? sizes[2] : 0};
}

Grid read_grid(PyObject* grid, const Params& common) {
    if (grid == Py_None) raise(PyExc_ValueError, "`grid` is required (list of dicts, one per subgrid)");
    if (!PyList_Check(grid)) {
        raise(PyExc_TypeError, "`grid` must be a list of dicts (each dict maps NAME -> value)");
    }
    const std::vector<Ref> blocks = items_of(grid);
    if (blocks.empty()) raise(PyExc_ValueError, "`grid` must contain at least one subgrid");
    std::vector<Subgrid> subgrids;
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        PyObject* block = blocks[i].get();
        if (!PyDict_Check(block)) raise(PyExc_TypeError, fill("`grid[{}]` must be a dict", i));
        Params values = members_of(block, fill("`grid[{}]` keys must be strings", i).c_str());
        values.insert(common.begin(), common.end());  // only where the block has no value of its own
        Result<Subgrid> subgrid = Subgrid::of(values);
        if (!subgrid) subgrid = within(fill("--grid #{}: ", i + 1), std::move(subgrid));
        subgrids.push_back(value_or_raise(std::move(subgrid)));
    }
    return Grid(std::move(subgrids));
}

}  // namespace torvex::python
