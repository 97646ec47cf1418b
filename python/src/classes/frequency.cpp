#include "python/src/classes/market.h"
#include "python/src/toolkit/hash.h"

namespace torvex::python {
namespace {

Frequency make(Arguments& arguments) {
    return value_or_raise(Frequency::from_str(arguments.take<std::string_view>()));
}

std::string token(const Frequency& frequency) { return frequency.as_token(); }
std::string write(const Frequency& frequency) { return fill("Frequency({})", in_quotes(frequency.as_token())); }
Ref reduce(const Frequency& frequency) { return rebuilt_by_class<Frequency>(frequency.as_token()); }

const Frequency& itself(const Frequency& frequency) { return frequency; }

Py_hash_t hash(PyObject* self) {
    const Shared<Frequency> frequency(self);
    return Hasher().add(static_cast<std::uint64_t>(frequency->unit)).add(frequency->count).finish();
}

}  // namespace

Frequency coerce_frequency(PyObject* value) {
    if (is_instance<Frequency>(value)) return *Shared<Frequency>(value);
    if (!is_text(value)) raise(PyExc_TypeError, "expected a Frequency or a str token (e.g. \"1h\", \"1d\")");
    return value_or_raise(Frequency::from_str(text_of(value)));
}

template <>
const ClassRow& class_row<Frequency>() {
    static const ClassRow row = {
        .name = "Frequency",
        .doc =
            "A bar cadence such as 1m, 4h, 1d, 1w or 1M.\n\n"
            "A number and a unit: `m` is a minute, `M` a month. Frequencies hash, and are ordered by duration.",
        .constructor = constructor<"token", make>(),
        .methods = {method<"__reduce__", "", reduce>("How pickle rebuilds the frequency.")},
        .slots = {repr<write>(), slot<call_text<token>>(Py_tp_str), comparison<itself>(),
                  slot<hash>(Py_tp_hash)},
    };
    return row;
}

}  // namespace torvex::python
