// One column of reals from Python: float64 arrays are read where they lie, other arrays of numbers are
// converted by numpy, and everything else is read number by number.
#pragma once

#include <string_view>
#include <variant>
#include <vector>

#include "python/src/feed/buffer.h"

namespace torvex::python {

class Column {
public:
    // A list, an array or a series; `name` stands in the message for anything else.
    static Column of(PyObject* values, std::string_view name);

    std::span<const double> values() const { return values_; }
    std::size_t size() const { return values_.size(); }
    double operator[](std::size_t row) const { return values_[row]; }

private:
    explicit Column(Buffer buffer, std::span<const double> values)
        : memory_(std::move(buffer)), values_(values) {}
    explicit Column(std::vector<double> values)
        : memory_(std::move(values)), values_(std::get<std::vector<double>>(memory_)) {}

    std::variant<Buffer, std::vector<double>> memory_;
    std::span<const double> values_;
};

}  // namespace torvex::python
