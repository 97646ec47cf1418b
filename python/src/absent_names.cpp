#include "python/src/absent_names.h"

#include <algorithm>

#include "base/text.h"
#include "python/src/handles/handles.h"

namespace torvex::python {
namespace {

// What other libraries call by another name. Python itself names what is near.
struct FirstTry {
    std::string_view name;
    const char* advice;
};
constexpr FirstTry kFirstTries[] = {
    {"highest", "`high().rolling_max(20).lag()` is the highest of the 20 bars before"},
    {"lowest", "`low().rolling_min(20).lag()` is the lowest of the 20 bars before"},
    {"mean", "`sma(close(), 20)` is the mean of 20 closes"},
    {"bbands", "`bollinger(close(), 20, 2.0)` gives the Bollinger bands"},
    {"crossover", "`close().crosses_above(sma(close(), 20))` is the bar on which one rises above the other"},
    {"crossunder", "`close().crosses_below(sma(close(), 20))` is the bar on which one falls below the other"},
    {"shift", "`close().lag()` is the value one bar back"},
    {"backtest", "`strategy.run(PaperWallet(10_000.0), bars)` trades over bars"}};

std::string advice_on(std::string_view name) {
    const auto* tried = std::ranges::find(kFirstTries, lower_case(name), &FirstTry::name);
    if (tried != std::end(kFirstTries)) return tried->advice;
    auto* indicator = reinterpret_cast<PyObject*>(class_of<AnySource>());
    const Ref method = probed(PyObject_GetAttr(indicator, to_python(name).get()));
    const bool is_method = !name.starts_with('_') && method && PyCallable_Check(method.get());
    return is_method ? fill("it is a method of indicators: `close().{}`", name) : "";
}

}  // namespace

PyObject* refuse_absent_name(PyObject* module, PyObject* name) {
    const std::string_view wanted = text_of(name);
    const Ref module_name = attribute(module, "__name__");
    const std::string advice = advice_on(wanted);
    raise_with_notes(PyExc_AttributeError,
                     fill("module '{}' has no attribute '{}'", text_of(module_name.get()), wanted),
                     advice.empty() ? std::vector<std::string>() : std::vector{advice});
}

}  // namespace torvex::python
