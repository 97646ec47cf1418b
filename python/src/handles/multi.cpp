/*
 * Defines the Python classes for indicators with several lines. The first steps the whole chain
 * and gives the lines of a bar together as a dict. Its shared() puts a copy of the chain into a
 * cell, and the second class hands out single lines that read from that cell. All lines taken from
 * one such object share its state, whereas each call of shared() makes a separate cell. In both
 * classes a line is identified by its position in the list of names, which must match the order of
 * the values.
 */
#include "python/src/handles/feed.h"

namespace torvex::python {
namespace {

// Works for both classes because each has `names`. The error for an unknown line uses it too, so
// the message shows the names in the order of the lines.
std::string listed(const auto& multi) {
    std::vector<std::string> quoted_names(multi.names.begin(), multi.names.end());
    std::ranges::transform(quoted_names, quoted_names.begin(), in_quotes);
    return fill("[{}]", joined(quoted_names, ", "));
}
template <class Multi>
std::string write(const Multi& self) {
    // Looks up the row when a repr is asked for, not while the row is being built, so the row can
    // refer to this function without a cycle.
    return torvex::fill("{}(fields={})", class_row<Multi>().name, listed(self));
}

// --- MultiIndicator ---------------------------------------------------------------------------------------

Ref by_name(LineNames names, const Maybe<Lines>& lines) {
    // The lines come all together or not at all, so a caller never gets a dict with some of them
    // missing.
    if (!lines) return none();
    const Ref values = Ref::owned(PyDict_New());
    // Name i belongs to value i, and the names set the bound: there must be at least as many
    // values as names. The dict keeps this order when it is iterated.
    for (std::size_t i = 0; i < names.size(); ++i) {
        // The dict takes its own reference to the value, so the temporary one may go at the end of
        // the statement. The name is passed as a C string and has to end in a null character.
        checked(PyDict_SetItemString(values.get(), names[i], to_python((*lines)[i]).get()));
    }
    return values;
}

Ref update(AnyMulti& self, Arguments& arguments) {
    return by_name(self.names, step(self.chain, arguments.take_object()));
}
Ref run(AnyMulti& self, Arguments& arguments) { return feed(self, arguments.take_object()); }
Ref value(const AnyMulti& self) { return by_name(self.names, current(self.chain)); }
bool is_ready(const AnyMulti& self) { return current(self.chain).has_value(); }

// The lines are attributes of what `shared()` gives.
PyObject* get_attribute(PyObject* self, PyObject* name) {
    // The generic lookup is called directly, since PyObject_GetAttr would come back to this slot
    // without end. It runs first, so real methods win: on a linear regression `value` is the
    // method of this class, and its line of that name is reached only through shared().
    PyObject* found = PyObject_GenericGetAttr(self, name);
    if (found) return found;
    // The failed lookup has left its exception pending, and the advice is added to that one. For a
    // name that is no line the text is empty.
    add_advice([&] {
        const std::string wanted(text_of(name));
        const bool is_line = std::ranges::count(Shared<AnyMulti>(self)->names, wanted) > 0;
        return is_line ? fill("`shared().{}()` is this line, as an indicator", wanted) : "";
    });
    throw PythonError();
}

AnySharedMulti shared(const AnyMulti& self) {
    // The visit recovers the input type of the chain, which the cell needs in its own type. Each
    // input type that a multi can have must therefore be among the alternatives of
    // AnySharedMulti::cell.
    return std::visit(
        [&]<class In>(const Chain<In, Lines>& multi) -> AnySharedMulti {
            return {self.names, std::make_shared<SharedCell<In>>(multi)};
        },
        self.chain);
}

// --- SharedMultiIndicator ---------------------------------------------------------------------------------

std::vector<std::string> names(const AnySharedMulti& self) { return {self.names.begin(), self.names.end()}; }
std::size_t size(const AnySharedMulti& self) { return self.names.size(); }

AnySource line_called(const AnySharedMulti& self, std::string_view name) {
    const auto line = std::ranges::find(self.names, name);
    // Has to come before the position is computed, because the end of the list would give an index
    // one past the last line.
    if (line == self.names.end()) {
        raise(PyExc_ValueError,
              fill("component `{}` not found on this multi-output (available: {})", name, listed(self)));
    }
    return std::visit(
        [&]<class In>(const std::shared_ptr<SharedCell<In>>& cell) -> AnySource {
            // The distance from the first name is the index of the line: with the names upper,
            // middle and lower, `lower` gives 2. The component holds the shared pointer, so the
            // cell outlives the Python object that the line was taken from.
            return Chain<In, double>(SharedComponent<In>(cell, line - self.names.begin()));
        },
        self.cell);
}
// The name is a template argument, so that each method in the table is a function of its own. The
// table is the same for every multi: adx() exists on a MACD as well, and raises the error of
// line_called when it is called.
template <Name name>
AnySource line(const AnySharedMulti& self) {
    return line_called(self, name.text);
}
AnySource component(const AnySharedMulti& self, Arguments& arguments) {
    return line_called(self, arguments.take<std::string_view>());
}

// The view owns no text and must not be used after the key is gone.
std::string_view name_of(PyObject* key) { return argument_as<std::string_view>(key, "name"); }
// An unknown name raises ValueError here, as component() does, and not the KeyError of a dict.
PyObject* get_item(PyObject* self, PyObject* key) {
    return to_python(line_called(*Shared<AnySharedMulti>(self), name_of(key))).release();
}
int contains(PyObject* self, PyObject* key) {
    return std::ranges::count(Shared<AnySharedMulti>(self)->names, name_of(key)) > 0;
}

}  // namespace

template <>
const ClassRow& class_row<AnyMulti>() {
    static const ClassRow row = {
        .name = "MultiIndicator",
        .doc =
            "A streaming indicator with several lines, such as MACD or a channel.\n\n"
            "It gives a dict of its lines. `shared()` turns the lines into indicators that combine with others:\n\n"
            "    lines = torvex.macd(torvex.close()).shared()\n"
            "    lines.macd().crosses_above(lines.signal())\n\n"
            "Like an indicator it remembers what it was fed; `reset()` starts anew.",
        .methods = handle_methods<AnyMulti>({
            method<"update", "sample", update>("Step by one sample; returns a dict of the lines, or None."),
            method<"feed", "data", run>(
                "Step through a whole series; returns one column a line, in the library that the input came from." +
                what_it_takes),
            method<"value", "", value>("A dict of the current lines, or None."),
            method<"is_ready", "", is_ready>("Whether there is a value."),
            method<"shared", "", shared>(
                "A copy whose lines are indicators of their own; it advances once a bar."),
        }),
        .slots = {repr<write<AnyMulti>>(), slot<get_attribute>(Py_tp_getattro)},
    };
    return row;
}

template <>
const ClassRow& class_row<AnySharedMulti>() {
    // Has no update(), feed() or reset() of its own: the cell is driven through the lines taken
    // from it. Length, iteration, `in` and subscripts all go by the names, much as with a dict.
    static const ClassRow row = {
        .name = "SharedMultiIndicator",
        .doc =
            "The lines of one multi-output indicator as indicators.\n\n"
            "However many lines an expression reads, the indicator behind them advances once a bar. Every line that is\n"
            "taken must be fed every bar: one that is fed after another has reached the end goes on from there, and\n"
            "`reset()` of any line starts all anew. `feed()` of the multi-output indicator gives all lines at once.",
        .methods = {method<"macd", "", line<"macd">>("The MACD line."),
                    method<"line", "", line<"macd">>("The MACD line."),
                    method<"signal", "", line<"signal">>("The signal line of a MACD."),
                    method<"histogram", "", line<"histogram">>("The MACD line minus its signal."),
                    method<"upper", "", line<"upper">>("The upper band of a channel."),
                    method<"middle", "", line<"middle">>("The middle of a channel."),
                    method<"lower", "", line<"lower">>("The lower band of a channel."),
                    method<"plus_di", "", line<"plus_di">>("The upward directional indicator."),
                    method<"minus_di", "", line<"minus_di">>("The downward directional indicator."),
                    method<"adx", "", line<"adx">>("The average directional index."),
                    method<"up", "", line<"up">>("Aroon up."), method<"down", "", line<"down">>("Aroon down."),
                    method<"oscillator", "", line<"oscillator">>("Aroon up minus Aroon down."),
                    method<"slope", "", line<"slope">>("The slope of a linear regression."),
                    method<"intercept", "", line<"intercept">>("The intercept of a linear regression."),
                    method<"value", "", line<"value">>(
                        "The fitted value of a linear regression at the newest bar."),
                    method<"r2", "", line<"r2">>("The coefficient of determination of a linear regression."),
                    method<"names", "", names>("The names of the lines, in order."),
                    method<"component", "name", component>("The line of that name.")},
        .slots = {repr<write<AnySharedMulti>>(), length<size>(), iterator<names>(),
                  slot<get_item>(Py_mp_subscript), slot<contains>(Py_sq_contains)},
    };
    return row;
}

}  // namespace torvex::python
