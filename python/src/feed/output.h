// What feed() returns: columns in the library that the input came from.
#pragma once

#include "python/src/feed/buffer.h"
#include "python/src/toolkit/convert.h"

namespace torvex::python {

// A new numpy array whose elements can be written in place.
class NumpyArray {
public:
    NumpyArray(const Ref& numpy, const Ref& shape, const char* dtype);

    const Ref& array() const { return array_; }
    template <class T>
    T* data(int dimensions, char format) const {
        if (!buffer_.is_plain(sizeof(T), alignof(T), dimensions, format)) raise_not_writable();
        return buffer_.elements<T>(dimensions, format).data();
    }

private:
    [[noreturn]] static void raise_not_writable();

    Ref array_;
    Buffer buffer_;
};

class OutputKind {
public:
    explicit OutputKind(PyObject* input);

    bool is_plain() const { return library_.empty(); }
    Ref series(const Ref& values) const { return wrapped("Series", values); }
    Ref frame(const Ref& columns) const { return wrapped("DataFrame", columns); }

private:
    Ref wrapped(const char* type, const Ref& values) const;

    std::string library_;  // empty for plain Python and numpy
    Ref index_;            // of pandas input, where it has one
};

// A module if it can be imported, else null.
Ref import_if_there(const char* module);

}  // namespace torvex::python
