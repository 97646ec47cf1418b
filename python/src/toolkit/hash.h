// The hash of Python value objects: SipHash-1-3 without a key, so it is the same in every process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "python/src/toolkit/python.h"

namespace torvex::python {

// Collects the compared fields as bytes and hashes them at the end.
class Hasher {
public:
    Hasher& add(std::uint64_t word) { return add_bytes(&word, sizeof word); }
    Hasher& add(std::uint32_t word) { return add_bytes(&word, sizeof word); }
    Hasher& add(std::string_view text) {
        bytes_ += text;
        bytes_ += '\xff';
        return *this;
    }
    // The interpreter keeps -1 for errors, so it becomes -2.
    Py_hash_t finish() const;

private:
    Hasher& add_bytes(const void* word, std::size_t size) {
        bytes_.append(static_cast<const char*>(word), size);
        return *this;
    }
    std::string bytes_;
};

}  // namespace torvex::python
