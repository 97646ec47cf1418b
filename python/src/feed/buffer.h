// The memory of a Python array, held for as long as it is read or written.
#pragma once

#include <memory>
#include <span>

#include "python/src/toolkit/errors.h"

namespace torvex::python {

class Buffer {
public:
    // Raises where the object offers no such buffer.
    Buffer(PyObject* exporter, int flags);

    // The elements, if they are T in the machine's own form, one after the other in as many dimensions as
    // asked.
    template <class T>
    std::span<T> elements(int dimensions, char format) const {
        if (!is_plain(sizeof(T), alignof(T), dimensions, format)) return {};
        return {static_cast<T*>(view_->buf), static_cast<std::size_t>(view_->len) / sizeof(T)};
    }
    bool is_plain(std::size_t size, std::size_t alignment, int dimensions, char format) const;

private:
    struct Release {
        void operator()(Py_buffer* view) const;
    };
    std::unique_ptr<Py_buffer, Release> view_;  // its address must not change while it is held
};

}  // namespace torvex::python
