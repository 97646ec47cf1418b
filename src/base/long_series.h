// Memory for series of many values. The system hands it out a page at a time, when the page is first written to,
// and for a million values that can take as long as computing them. Large pages are far fewer.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <new>
#include <vector>

namespace torvex {

// Asks the system for them, where the memory is worth it. It may not comply.
void use_large_pages(void* memory, std::size_t bytes);

// Whether the machine can hold a value of so many bytes, so many times over: the product of all factors. The
// system hands out more than it has and ends the process that writes to it, so where a caller's numbers alone say
// how much is wanted, this is asked first.
//
// A factor of 0 counts as 1: lists of one size may be made whatever the other is.
bool can_hold(std::initializer_list<std::size_t> factors);
inline void expect_room(std::initializer_list<std::size_t> factors) {
    if (!can_hold(factors)) throw std::bad_alloc();
}

// An empty list with room for `count` values.
template <class T>
std::vector<T> room_for(std::size_t count) {
    std::vector<T> values;
    values.reserve(count);
    use_large_pages(values.data(), count * sizeof(T));
    return values;
}

// The same for a list that may have the room already.
template <class T>
void make_room(std::vector<T>& values, std::size_t count) {
    values.clear();
    if (values.capacity() < count) values = room_for<T>(count);
}

}  // namespace torvex
