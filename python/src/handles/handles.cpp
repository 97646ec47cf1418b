/*
 * Turns Python objects into the C++ values that handles work with, and chains back into Python
 * objects. Operands, samples and bases pass through here, and unsuitable ones end in a Python
 * exception. A chain that is no constant leaves as the handle class that could also hold one.
 */
#include "python/src/handles/indicator_operators.h"

namespace torvex::python {

Ref To<Carrier<double>>::convert(const Carrier<double>& chain) { return to_python(AnySource(chain)); }
Ref To<Carrier<SharedText>>::convert(const Carrier<SharedText>& chain) {
    return to_python(AnyStrSource(chain));
}

int is_handle_true(PyObject*) {
    // Python expands `1 < a < 5` to `1 < a and a < 5`, which asks for the truth of the first
    // signal.
    warn(
        "an indicator or a signal is always true in Python, so `a and b` is `b` alone, and `1 < a < 5` is `a < 5`. "
        "`a & b`, `a | b` and `~a` look at the values, and so does `(1 < a) & (a < 5)`");
    return 1;
}

AnySource coerce_operand(PyObject* value) {
    if (is_instance<AnySource>(value)) return *Shared<AnySource>(value);
    if (const auto number = converted<double>(value)) return *number;
    raise_with_notes(PyExc_TypeError, "expected a torvex Indicator or a number",
                     {class_row<AnySource>().advice});
}

template <>
Atom extract_sample<Atom>(PyObject* sample) {
    return extract_atom(sample);
}
template <>
Snapshot extract_sample<Snapshot>(PyObject* sample) {
    return extract_snapshot(sample);
}
template <>
double extract_sample<double>(PyObject* sample) {
    if (const auto value = converted<double>(sample)) return *value;
    raise(PyExc_TypeError, "this indicator consumes a value stream; pass a float");
}

double take_base(Arguments& arguments, std::string_view function) {
    const double base = arguments.take_or<double>(std::numbers::e);
    // 1.0 cannot be a base because log(1) is 0 and a logarithm would divide by it.
    if (is_base(base)) return base;
    raise(PyExc_ValueError,
          fill("{} base must be a finite positive number distinct from 1.0, got {}", function, base));
}

}  // namespace torvex::python
