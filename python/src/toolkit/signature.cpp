#include "python/src/toolkit/signature.h"

#include <algorithm>

#include "base/text.h"
#include "python/src/toolkit/convert.h"

namespace torvex::python {
namespace {

// The value of a default as it is written: None, True, False, a text or a number. It is read without Python
// code, which could let another thread have the interpreter lock: signatures are made inside statics, and a
// thread that waits for one of those keeps the lock.
Ref literal(std::string_view written) {
    if (written == "...") return {};
    if (written == "None") return none();
    if (written == "True" || written == "False") return to_python(written == "True");
    if (written.starts_with('"')) return to_python(written.substr(1, written.size() - 2));
    if (written.contains('.')) return Ref::owned(PyFloat_FromString(to_python(written).get()));
    return Ref::owned(PyLong_FromString(std::string(written).c_str(), nullptr, 10));
}

// Names as a sentence lists them: 'a', 'b', and 'c'.
std::string listed(const std::vector<std::string>& names) {
    std::string text;
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (i > 0) text += names.size() == 2 ? " and " : i + 1 == names.size() ? ", and " : ", ";
        text += fill("'{}'", names[i]);
    }
    return text;
}

std::string call_of(const Signature& function) {
    std::vector<std::string_view> names;
    std::ranges::transform(function.parameters(), std::back_inserter(names), &Signature::Parameter::name);
    return fill("it takes {}({})", function.function(), joined(names, ", "));
}

// Other libraries take the costs of trading wherever something trades.
std::vector<std::string> advice_on(std::string_view keyword, const Signature& function) {
    static constexpr std::string_view words[] = {"commission", "costs", "fee", "fees", "slippage", "spread"};
    if (!std::ranges::count(words, keyword)) return {call_of(function)};
    constexpr const char* costs = "{\"commission\": {\"percentage\": {\"rate\": 0.001}}}";
    const bool takes_costs =
        std::ranges::count(function.parameters(), "costs", &Signature::Parameter::name) > 0;
    return {takes_costs ? fill("`costs={}` makes trades cost 0.1 %", costs)
                        : fill("`wallet.set_costs_for(\"BTC\", {})` makes trades cost 0.1 %", costs)};
}

}  // namespace

Signature::Signature(std::string function, std::string_view parameters) : function_(std::move(function)) {
    bool keyword_only = false;
    while (!parameters.empty()) {
        const auto end = std::min(parameters.find(", "), parameters.size());
        const std::string_view written = parameters.substr(0, end);
        parameters.remove_prefix(std::min(end + 2, parameters.size()));
        if (written == "*") {
            keyword_only = true;
            continue;
        }
        const auto equals = written.find('=');
        const bool required = equals == std::string_view::npos;
        parameters_.push_back({std::string(written.substr(0, equals)), required, keyword_only,
                               required ? nullptr : literal(written.substr(equals + 1)).release()});
        positional_ += !keyword_only;
    }
    ensure(parameters_.size() <= BoundArguments::most, "a function has more parameters than a call can bind");
}

BoundArguments::BoundArguments(const Signature& signature, PyObject* const* values, Py_ssize_t count,
                               PyObject* keywords)
    : signature_(&signature) {
    const auto given = static_cast<std::size_t>(count);
    expect_positional(given);
    std::copy_n(values, given, values_.begin());
    std::fill(values_.begin() + given, values_.begin() + signature.parameters().size(), nullptr);
    const Py_ssize_t keyword_count = keywords ? PyTuple_Size(keywords) : 0;
    for (Py_ssize_t i = 0; i < keyword_count; ++i)
        bind_keyword(PyTuple_GetItem(keywords, i), values[count + i]);
    if (given < signature.parameters().size()) fill_omitted();
}

BoundArguments::BoundArguments(const Signature& signature, PyObject* values, PyObject* keywords)
    : signature_(&signature) {
    const Py_ssize_t count = PyTuple_Size(values);
    expect_positional(static_cast<std::size_t>(count));
    std::fill_n(values_.begin(), signature.parameters().size(), nullptr);
    for (Py_ssize_t i = 0; i < count; ++i) values_[i] = PyTuple_GetItem(values, i);
    PyObject *name, *value;
    for (Py_ssize_t position = 0; keywords && PyDict_Next(keywords, &position, &name, &value);) {
        bind_keyword(name, value);
    }
    fill_omitted();
}

void BoundArguments::expect_positional(std::size_t count) const {
    const std::size_t most_allowed = signature_->positional();
    if (count <= most_allowed) return;
    std::size_t least = 0;
    for (const auto& parameter : signature_->parameters())
        least += parameter.required && !parameter.keyword_only;
    const char* verb = count == 1 ? "was" : "were";
    raise_with_notes(PyExc_TypeError,
                     least == most_allowed
                         ? fill("{}() takes {} positional arguments but {} {} given", signature_->function(),
                                most_allowed, count, verb)
                         : fill("{}() takes from {} to {} positional arguments but {} {} given",
                                signature_->function(), least, most_allowed, count, verb),
                     {call_of(*signature_)});
}

void BoundArguments::bind_keyword(PyObject* name, PyObject* value) {
    const auto& parameters = signature_->parameters();
    const std::string_view written = text_of(name);
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        if (parameters[i].name != written) continue;
        if (values_[i]) {
            raise(PyExc_TypeError,
                  fill("{}() got multiple values for argument '{}'", signature_->function(), written));
        }
        values_[i] = value;
        return;
    }
    raise_with_notes(PyExc_TypeError,
                     fill("{}() got an unexpected keyword argument '{}'", signature_->function(), written),
                     advice_on(written, *signature_));
}

void BoundArguments::fill_omitted() {
    const auto& parameters = signature_->parameters();
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        if (values_[i]) continue;
        if (parameters[i].required) raise_missing(parameters[i].keyword_only);
        values_[i] = parameters[i].omitted;
    }
}

void BoundArguments::raise_missing(bool keyword_only) const {
    std::vector<std::string> names;
    const auto& parameters = signature_->parameters();
    for (std::size_t i = 0; i < parameters.size(); ++i) {
        const bool missing = !values_[i] && parameters[i].required;
        if (missing && parameters[i].keyword_only == keyword_only) names.push_back(parameters[i].name);
    }
    // The one that is named is not always the one that was left out: sma(20) has a period, and no source.
    raise_with_notes(PyExc_TypeError,
                     fill("{}() missing {} required {} {}: {}", signature_->function(), names.size(),
                          keyword_only ? "keyword" : "positional", names.size() == 1 ? "argument" : "arguments",
                          listed(names)),
                     {call_of(*signature_)});
}

}  // namespace torvex::python
