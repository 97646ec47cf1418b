#include "classes/handles.h"
#include "feed/feed.h"

namespace torvex::python {
namespace {

MaybeReal step(AnySource& self, Arguments& arguments) { return update(self, arguments.take_object()); }
Ref run(AnySource& self, Arguments& arguments) { return feed(self, arguments.take_object()); }
MaybeReal current(const AnySource& self) { return value(self); }
bool is_ready(const AnySource& self) { return value(self).has_value(); }
std::uint64_t warm_up_bars(const AnySource& self) { return readiness(self).warm_up_bars; }
std::uint64_t unstable_bars(const AnySource& self) { return readiness(self).unstable_bars; }
std::uint64_t stable_bars(const AnySource& self) { return readiness(self).stable_bars(); }
void start_afresh(AnySource& self) { reset(self); }

std::string write(const AnySource& self) {
    const MaybeReal current = value(self);
    return fill("Indicator(value={})", current ? plain(*current) : "None");
}

}  // namespace

template <>
const ClassRow& class_row<AnySource>() {
    static const ClassRow row = {
        .name = "Indicator",
        .doc =
            "A streaming indicator with real values.\n\n"
            "Feed it one sample a bar with `update()` or a whole series with `feed()`. Handles combine with each\n"
            "other and with numbers into new ones; none of them is ever changed by that.",
        .methods =
            {method<"update", "sample", step>(
                 "Step by one sample; returns the new value, or None while there is none."),
             method<"feed", "data", run>(
                 "Step through a whole series; returns one value a row, in the library that the input came from."),
             method<"value", "", current>("The current value, or None."),
             method<"is_ready", "", is_ready>("Whether there is a value."),
             method<"warm_up_bars", "", warm_up_bars>("How many samples it takes until the first value."),
             method<"unstable_bars", "", unstable_bars>(
                 "How many more it takes until the start no longer shows."),
             method<"stable_bars", "", stable_bars>("`warm_up_bars()` and `unstable_bars()` together."),
             method<"reset", "", start_afresh>("Back to the state before the first sample.")},
        .slots = {repr<write>(), slot<identity_hash<AnySource>>(Py_tp_hash)},
    };
    return row;
}

}  // namespace torvex::python
