#include "python/src/strategies/selection.h"

namespace torvex::python {
namespace {

template <class Limit, Selection (*rule)(Limit, Limit, Selection)>
Selection narrowed(Arguments& arguments) {
    const auto longs = arguments.take<Limit>(), shorts = arguments.take<Limit>();
    return rule(longs, shorts, arguments.take<std::optional<Selection>>().value_or(Selection::everything()));
}
Selection everything(Arguments&) { return Selection::everything(); }

std::string write(const Selection&) { return "Selection(...)"; }

}  // namespace

Selection top_bottom(Arguments& arguments) { return narrowed<std::uint64_t, Selection::top_bottom>(arguments); }
Selection threshold(Arguments& arguments) { return narrowed<double, Selection::threshold>(arguments); }
Selection quantile(Arguments& arguments) { return narrowed<double, Selection::quantile>(arguments); }

Functions selection_functions() {
    return {
        function<"top_bottom", "longs, shorts, of=None", top_bottom>(
            "Selects the `longs` highest scores of a basket for the long side and the `shorts` lowest for the short\n"
            "side.\n\n"
            "`of` is another rule: each side then chooses among what that rule has selected for it."),
        function<"threshold", "long_min, short_max, of=None", threshold>(
            "Selects the scores of a basket from `long_min` up for the long side, and those down from `short_max` for\n"
            "the short side.\n\n"
            "    top_bottom(5, 5, of=threshold(1.5, -1.5))\n\n"
            "`of` is another rule: each side then chooses among what that rule has selected for it."),
        function<"quantile", "long_q, short_q, of=None", quantile>(
            "Selects a share of the highest scores of a basket for the long side, and one of the lowest for the short\n"
            "side: `quantile(0.1, 0.1)` holds the best and the worst tenth, rounded up.\n\n"
            "`of` is another rule: each side then chooses among what that rule has selected for it."),
        function<"everything", "", everything>(
            "Selects every symbol of a basket that has a score, for both sides."),
    };
}

template <>
const ClassRow& class_row<Selection>() {
    static const ClassRow row = {
        .name = "Selection",
        .doc =
            "Which symbols a `BasketStrategy` holds long and which short, by their scores.\n\n"
            "`top_bottom()`, `threshold()`, `quantile()` and `everything()` make one.",
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
