// Pointers that count nothing.
#pragma once

#include <memory>

namespace torvex {

// For a thing that outlives whoever holds the pointer. Threads that copy it all the time would otherwise write to
// one counter, and wait for each other.
template <class T>
std::shared_ptr<T> lent(T& thing) {
    return {std::shared_ptr<void>(), &thing};
}

}  // namespace torvex
