/*
 * Binds two kinds of streaming source to Python, one that yields texts and one that yields atoms.
 * A text source is stepped and read like other handles, and its comparisons give signals, with a
 * plain str accepted in place of a second source. An atom source holds one of several chains:
 * update_atom finds out which, converts the Python sample to that chain's input type, stores it in
 * the handle and only then steps the chain. The value methods read the present state without
 * stepping.
 */
#include "indicators/makers.h"
#include "python/src/handles/handles.h"

namespace torvex::python {
namespace {

// --- StrSource --------------------------------------------------------------------------------------------

std::optional<SharedText> update_text(AnyStrSource& self, Arguments& arguments) {
    return step(self, arguments.take_object());
}
std::optional<SharedText> text(const AnyStrSource& self) { return current(self); }
bool is_ready(const AnyStrSource& self) { return current(self).has_value(); }

// Lets `eq` and `ne` take either operand: a source is used as it is, while a str such as "tech"
// becomes a source made from that one text. Anything else raises a TypeError.
AnyStrSource coerce_text_operand(PyObject* value) {
    if (is_instance<AnyStrSource>(value)) return *Shared<AnyStrSource>(value);
    // The characters are copied into a std::string, so the new source does not depend on the
    // Python str staying alive.
    if (is_text(value)) return SharedText(std::string(text_of(value)));
    raise(PyExc_TypeError, "expected a StrSource or a str for string comparison");
}
template <make::ComparingTexts maker>
AnySignal compare_texts(const AnyStrSource& self, Arguments& arguments) {
    return over(maker(), self, coerce_text_operand(arguments.take_object()));
}

std::string write_text(const AnyStrSource& self) {
    const auto text = current(self);
    // A text is put in quotes and a missing one is not, so the text "None" can be told from no
    // text.
    return fill("StrSource(value={})", text ? in_quotes(text->str()) : "None");
}

// --- AtomSource -------------------------------------------------------------------------------------------

const Atom* update_atom(AtomSource& self, Arguments& arguments) {
    // Taken before the visit, since which type the object must have is known only once the chain
    // is.
    PyObject* object = arguments.take_object();
    return std::visit(
        [&]<class In>(Chain<In, Atom>& chain) -> const Atom* {
            // The lambda is compiled for every alternative of the variant. The constant test keeps
            // extract_sample from being instantiated for other inputs, which end in the exception
            // below if they ever occur.
            if constexpr (std::is_same_v<In, Atom> || std::is_same_v<In, Snapshot>) {
                // Converted into a local first: if the conversion throws, the handle still has its
                // former sample and the chain has not been stepped.
                In sample = extract_sample<In>(object);
                // The chain answers with a pointer that may lead into its input, so the sample
                // must live in the handle and not on this stack frame. emplace destroys the sample
                // before it, so a pointer from an earlier update must not be used after this.
                return chain->update(self.sample.emplace<In>(std::move(sample)));
            } else {
                throw InvariantFailure("atoms come from atoms and snapshots only");
            }
        },
        self.chain);
}
// Returns a pointer and copies nothing, so it is good only until the handle is stepped again or
// goes away.
const Atom* atom(const AtomSource& self) { return current(self.chain); }

std::string write_atom(const AtomSource& self) {
    return fill("AtomSource(root={})", root_of(self.chain) == Root::atom ? "atom" : "snapshot");
}

}  // namespace

template <>
const ClassRow& class_row<AnyStrSource>() {
    // `eq` and `ne` are ordinary methods here, and the slots hold the repr alone, so this row does
    // not give `==` a meaning for sources.
    static const ClassRow row = {
        .name = "StrSource",
        .doc = "A streaming source of texts, such as an overlay column. Compare it with `eq` and `ne`.",
        .methods = handle_methods<AnyStrSource>({
            method<"update", "sample", update_text>("Step by one sample; returns its text, or None."),
            method<"value", "", text>("The current text, or None."),
            method<"is_ready", "", is_ready>("Whether there is a text."),
            method<"eq", "other", compare_texts<make::same_text>>(
                "Whether the text equals another source's, or a str."),
            method<"ne", "other", compare_texts<make::other_text>>(
                "Whether the text differs from another source's, or a str."),
        }),
        .slots = {repr<write_text>()},
    };
    return row;
}

template <>
const ClassRow& class_row<AtomSource>() {
    // Both methods return a pointer to an Atom, and a null pointer is how they say that there is
    // none, which Python sees as None.
    static const ClassRow row = {
        .name = "AtomSource",
        .doc =
            "A streaming source of atoms: one series of a snapshot, as `pick()` selects it.\n\n"
            "Pass it as `source=` to the functions that read bars.",
        .methods = handle_methods<AtomSource>({
            method<"update", "sample", update_atom>("Step by one sample; returns its `Atom`, or None."),
            method<"value", "", atom>("The current `Atom`, or None."),
        }),
        .slots = {repr<write_atom>()},
        .advice =
            "bars are those of `pick(\"BTC\")`, as in `close(pick(\"BTC\"))`; without it whatever bars come are read",
    };
    return row;
}

}  // namespace torvex::python
