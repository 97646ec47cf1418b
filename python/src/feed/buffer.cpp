#include "python/src/feed/buffer.h"

#include <cstdint>
#include <string_view>

namespace torvex::python {

Buffer::Buffer(PyObject* exporter, int flags) {
    auto view = std::make_unique<Py_buffer>();
    checked(PyObject_GetBuffer(exporter, view.get(), flags));
    view_.reset(view.release());
}

void Buffer::Release::operator()(Py_buffer* view) const {
    PyBuffer_Release(view);
    delete view;
}

bool Buffer::is_plain(std::size_t size, std::size_t alignment, int dimensions, char format) const {
    std::string_view written = view_->format ? view_->format : "B";
    if (written.starts_with('@') || written.starts_with('=')) written.remove_prefix(1);
    return written == std::string_view(&format, 1) && view_->itemsize == static_cast<Py_ssize_t>(size) &&
           view_->ndim == dimensions && PyBuffer_IsContiguous(view_.get(), 'C') &&
           reinterpret_cast<std::uintptr_t>(view_->buf) % alignment == 0;
}

}  // namespace torvex::python
