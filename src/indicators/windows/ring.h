// The last values pushed into a window of fixed length, in order of arrival.
#pragma once

#include <algorithm>
#include <memory>
#include <new>
#include <span>

#include "base/fields.h"
#include "runtime/maybe.h"

namespace torvex {

// Room for values that is reserved at once and left uninitialised. The system gives memory only to pages that
// are written, so a period with some zeros too many costs nothing until that many values have come.
struct ReleaseRoom {
    void operator()(void* room) const { ::operator delete(room); }
};
template <class T>
requires std::is_trivially_copyable_v<T>
using Room = std::unique_ptr<T[], ReleaseRoom>;

template <class T>
Room<T> room_for(std::size_t capacity) {
    ensure(capacity > 0, "window period must be greater than zero");
    if (capacity > std::size_t(-1) / 2 / sizeof(T)) throw std::bad_alloc();
    return Room<T>(static_cast<T*>(::operator new(capacity * sizeof(T))));
}

template <class T>
class Ring {
public:
    explicit Ring(std::size_t capacity) : slots_(room_for<T>(capacity)), capacity_(capacity) {}
    Ring(const Ring& other) : Ring(other.capacity_) {
        // Slot for slot, so that what is reckoned from it goes on with the same bits.
        std::ranges::copy(other.slots(), slots_.get());
        next_ = other.next_;
        size_ = other.size_;
    }
    Ring(Ring&&) noexcept = default;
    Ring& operator=(Ring other) noexcept {
        std::swap(slots_, other.slots_);
        capacity_ = other.capacity_;
        next_ = other.next_;
        size_ = other.size_;
        return *this;
    }

    std::size_t capacity() const { return capacity_; }
    std::size_t size() const { return size_; }
    bool is_full() const { return size_ == capacity_; }

    const T& oldest() const { return slots_[first_slot()]; }
    const T& newest() const { return slots_[(next_ ? next_ : capacity_) - 1]; }
    const T& operator[](std::size_t age_order) const { return slots_[slot(age_order)]; }

    // Puts a value in, and the oldest out of a full ring.
    void push(T value) {
        slots_[next_] = value;
        if (size_ < capacity_) ++size_;
        if (++next_ == capacity_) next_ = 0;
    }
    // The same for a full ring: gives the value that leaves.
    T replace_oldest(T value) {
        std::swap(value, slots_[next_]);
        if (++next_ == capacity_) next_ = 0;
        return value;
    }
    // The room of the next values of a full ring, which end before the last slot or with it.
    T* replace_oldest(std::size_t count) {
        T* const room = slots_.get() + next_;
        next_ += count;
        if (next_ == capacity_) next_ = 0;
        return room;
    }
    void clear() { next_ = size_ = 0; }

    // Holds these values, the oldest first, and nothing else. A full ring may begin at any slot.
    void assign(std::span<const T> values, std::size_t first_slot = 0) {
        clear();
        if (values.size() == capacity_) next_ = first_slot % capacity_;
        for (const T& value : values) push(value);
    }

    // The held values in the order of their slots, which is the order of arrival until the ring has wrapped.
    std::span<const T> slots() const { return {slots_.get(), size_}; }
    std::size_t first_slot() const { return is_full() ? next_ : 0; }  // of the oldest value
    std::size_t next_slot() const { return next_; }

    // The held values from the oldest to the newest, in the two runs in which they lie.
    std::array<std::span<const T>, 2> runs() const {
        const std::size_t first = first_slot();
        return {std::span<const T>(slots_.get() + first, size_ - first),
                std::span<const T>(slots_.get(), first)};
    }
    void each(auto visit) const {
        const auto [older, newer] = runs();  // two loops, so that the processor can predict where each ends
        std::ranges::for_each(older, visit);
        std::ranges::for_each(newer, visit);
    }

    std::vector<T> values() const {
        std::vector<T> values;
        values.reserve(size_);
        each([&](const T& value) { values.push_back(value); });
        return values;
    }

    Json save() const { return torvex::save(values()); }
    Status load(const Json& saved) {
        std::vector<T> values;
        if (Status status = torvex::load(saved, values, Reading::gappy_state); !status) return status;
        if (values.size() > capacity_) {
            return refuse(
                fill("window holds {} samples, more than its capacity of {}", values.size(), capacity_));
        }
        assign(values);
        return {};
    }

private:
    std::size_t slot(std::size_t age_order) const {
        const std::size_t position = first_slot() + age_order;
        return position < capacity_ ? position : position - capacity_;
    }

    Room<T> slots_;
    std::size_t capacity_, next_ = 0, size_ = 0;
};

}  // namespace torvex
