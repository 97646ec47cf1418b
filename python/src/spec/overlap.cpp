// measure_overlap(): whether the symbols of a universe ever share a bar.
#include "evaluation/overlap.h"

#include "python/src/feed/input.h"
#include "python/src/spec/documents.h"

namespace torvex::python {
namespace {

// The names follow the order of the set, without repeats.
Ref names_of(const std::set<Symbol>& symbols) {
    std::vector<std::string> names;
    for (const Symbol& symbol : symbols) names.push_back(symbol.str());
    return to_python(names);
}

RefTo<"dict"> measure_overlap(Arguments& arguments) {
    // The argument is converted as a whole before overlap_of begins to count.
    const Overlap overlap = overlap_of(snapshots_from_sequence(arguments.take_object(), false));
    // Python sees the entries in this order. "widest" is the size of the set that "widest_symbols"
    // lists, so the two agree. With 2 symbols in the widest snapshot and 5 in total, the summary
    // is "widest snapshot: 2 of 5 symbols".
    const std::pair<const char*, Ref> entries[] = {
        {"total", to_python(overlap.total)},
        {"widest", to_python(overlap.widest.size())},
        {"widest_symbols", names_of(overlap.widest)},
        {"at", to_python(overlap.at)},
        {"isolated", names_of(overlap.isolated)},
        {"snapshots", to_python(overlap.bars)},
        {"singletons", to_python(overlap.singletons)},
        {"fragmented", to_python(overlap.is_fragmented())},
        {"summary",
         to_python(fill("widest snapshot: {} of {} symbols", overlap.widest.size(), overlap.total))}};
    Ref dict = Ref::owned(PyDict_New());
    // PyDict_SetItem adds a reference of its own, so the values stay alive in the dict when the
    // array releases its references on return.
    for (const auto& [key, value] : entries)
        checked(PyDict_SetItem(dict.get(), to_python(key).get(), value.get()));
    return dict;
}

}  // namespace

// The docstring names the keys of the dict by hand, so a key that changes above has to change here
// too.
Functions overlap_functions() {
    return {function<"measure_overlap", "snapshots", measure_overlap>(
        "Tell how many symbols of a universe ever share a snapshot.\n\n"
        "Snapshots hold the bars of one exact time. Series whose bars open at different times fall apart into\n"
        "snapshots of a few symbols each, and a strategy that compares symbols then sees too few of them. The dict\n"
        "holds the number of symbols in \"total\", the most that one snapshot holds in \"widest\" with\n"
        "\"widest_symbols\" and its position \"at\", the symbols that are always alone in \"isolated\", how many\n"
        "\"snapshots\" hold a symbol and how many of them a single one (\"singletons\"), whether no snapshot holds\n"
        "them all (\"fragmented\"), and a \"summary\".")};
}

}  // namespace torvex::python
