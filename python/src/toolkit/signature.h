// The parameters of a function, read from the text that the interpreter shows for it: "source, period=14, *,
// stream=None". The text alone says what the names are, what may be omitted and what it then is.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "python/src/toolkit/errors.h"

namespace torvex::python {

class Signature {
public:
    struct Parameter {
        std::string name;
        bool required;
        bool keyword_only;
        // What an omitted argument is; null where the text says "...", and the function decides. Kept for good,
        // for signatures outlive the interpreter.
        PyObject* omitted;
    };

    Signature(std::string function, std::string_view parameters);

    const std::string& function() const { return function_; }
    const std::vector<Parameter>& parameters() const { return parameters_; }
    std::size_t positional() const { return positional_; }

private:
    std::string function_;
    std::vector<Parameter> parameters_;
    std::size_t positional_ = 0;
};

// The arguments of one call, in the order of the signature. References are the caller's, who holds them until
// the call returns.
class BoundArguments {
public:
    static constexpr std::size_t most = 32;

    // As the interpreter passes them to functions and methods.
    BoundArguments(const Signature& signature, PyObject* const* values, Py_ssize_t count, PyObject* keywords);
    // As it passes them to constructors.
    BoundArguments(const Signature& signature, PyObject* values, PyObject* keywords);

    const Signature& signature() const { return *signature_; }
    PyObject* operator[](std::size_t position) const { return values_[position]; }

private:
    void expect_positional(std::size_t count) const;
    void bind_keyword(PyObject* name, PyObject* value);
    void fill_omitted();
    [[noreturn]] void raise_missing(bool keyword_only) const;

    const Signature* signature_;
    std::array<PyObject*, most> values_;
};

}  // namespace torvex::python
