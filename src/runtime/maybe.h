// What one step of an indicator gives: a value or nothing. An atom is lent and not copied, so that reading a
// bar touches no reference count; it may be read until the input goes away or the indicator takes another step.
#pragma once

#include <array>
#include <bit>
#include <optional>
#include <span>

#include "base/fields.h"
#include "market/atom.h"

namespace torvex {

// The values that a multi-output indicator gives together, in the order of its line names.
struct Lines {
    static constexpr std::size_t most = 4;
    std::array<double, most> value;

    constexpr Lines(double first = 0.0, double second = 0.0, double third = 0.0, double fourth = 0.0)
        : value{first, second, third, fourth} {}

    constexpr double operator[](std::size_t line) const { return value[line]; }
};

constexpr auto& first_real(auto& value) {
    if constexpr (requires { value.open; }) {
        return value.open;
    } else if constexpr (requires { value.value; }) {
        return value.value[0];
    } else {
        return value;
    }
}

// An optional value in the space of the value, for a real and for what begins with one. So chains pass reals in
// registers, slices are plain arrays, and inputs can be lent as they lie. An absent value is marked in its first
// real, by a NaN whose bits no arithmetic produces; every other NaN is a value.
template <class T>
requires std::is_trivially_copyable_v<T>
class InPlace {
public:
    constexpr InPlace() = default;
    constexpr InPlace(std::nullopt_t) {}
    constexpr InPlace(const T& value) : value_(value) {}
    constexpr InPlace(const std::optional<T>& value) : value_(value ? *value : nothing()) {}

    // Values that are all there, read where they lie.
    static std::span<const InPlace> all(std::span<const T> values) {
        static_assert(sizeof(InPlace) == sizeof(T));
        return {reinterpret_cast<const InPlace*>(values.data()), values.size()};
    }

    // Nearly all bars have a value, so the compiler lays out loops for those.
    constexpr bool has_value() const {
        return __builtin_expect(std::bit_cast<std::uint64_t>(first_real(value_)) != nothing_bits, true);
    }
    constexpr explicit operator bool() const { return has_value(); }
    constexpr const T& operator*() const { return value_; }
    constexpr const T* operator->() const { return &value_; }
    constexpr T value_or(T other) const { return has_value() ? value_ : other; }

    Json save() const { return has_value() ? torvex::save(value_) : Json(); }
    Status load(const Json& saved) {
        std::optional<T> value;
        const Status status = torvex::load(saved, value);
        if (status) *this = value;
        return status;
    }

    friend constexpr bool operator==(const InPlace& left, const InPlace& right) {
        return left.has_value() == right.has_value() && (!left.has_value() || left.value_ == right.value_);
    }

private:
    static constexpr std::uint64_t nothing_bits = 0x7ff8'6e6f'7468'696e;  // a quiet NaN that spells "nothin"
    static constexpr T nothing() {
        T value{};
        first_real(value) = std::bit_cast<double>(nothing_bits);
        return value;
    }

    T value_ = nothing();
};
using MaybeReal = InPlace<double>;

// The same for a bool, in one byte. An std::optional is written as two and then copied as one word, which the
// processor can't do before both have reached its cache.
class MaybeBool {
public:
    constexpr MaybeBool() = default;
    constexpr MaybeBool(std::nullopt_t) {}
    constexpr MaybeBool(bool value) : state_(value) {}
    constexpr MaybeBool(const std::optional<bool>& value) : state_(value ? *value : nothing) {}

    constexpr bool has_value() const { return state_ != nothing; }
    constexpr explicit operator bool() const { return has_value(); }
    constexpr bool operator*() const { return state_ == true; }
    constexpr bool value_or(bool other) const { return has_value() ? **this : other; }
    constexpr bool operator==(const MaybeBool&) const = default;

    Json save() const { return has_value() ? Json(**this) : Json(); }
    Status load(const Json& saved) {
        std::optional<bool> value;
        const Status status = torvex::load(saved, value);
        if (status) *this = value;
        return status;
    }

private:
    static constexpr std::uint8_t nothing = 2;
    std::uint8_t state_ = nothing;
};

template <class T>
struct MaybeOf {
    using type = std::optional<T>;
};
template <>
struct MaybeOf<double> {
    using type = MaybeReal;
};
template <>
struct MaybeOf<bool> {
    using type = MaybeBool;
};
template <>
struct MaybeOf<Candle> {
    using type = InPlace<Candle>;
};
template <>
struct MaybeOf<Lines> {
    using type = InPlace<Lines>;
};
template <>
struct MaybeOf<Atom> {
    using type = const Atom*;
};
template <class T>
using Maybe = typename MaybeOf<T>::type;

// The value, or none where it is not finite.
inline MaybeReal if_finite(double value) { return std::isfinite(value) ? MaybeReal(value) : MaybeReal(); }

}  // namespace torvex
