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

// The real that tells whether a value is there.
constexpr double telling_real(double value) { return value; }
constexpr double telling_real(const Candle& bar) { return bar.close; }
constexpr double telling_real(const Lines& lines) { return lines[0]; }

// Nothing, because the bar lacks the series. A bar of the series that gives nothing is told from that: it counts, and
// what compares two bars has nothing to compare there. On a bar that lacks their series indicators stand still.
struct NoBar {
    template <class T>
    constexpr operator const T*() const {
        return nullptr;
    }
};
inline constexpr NoBar no_bar;

// An optional value in the space of the value, for a real and for what begins with one. So chains pass reals in
// registers, slices are plain arrays, and inputs can be lent as they lie. An absent value is marked by one
// of two NaNs that no arithmetic produces; every other NaN is a value. Theirs are the greatest bits, so that one
// comparison finds both.
template <class T>
requires std::is_trivially_copyable_v<T>
class InPlace {
public:
    constexpr InPlace() = default;
    constexpr InPlace(std::nullopt_t) {}
    constexpr InPlace(NoBar) : value_(marked(no_bar_bits)) {}
    constexpr InPlace(const T& value) : value_(value) {}
    constexpr InPlace(const std::optional<T>& value) : value_(value ? *value : marked(nothing_bits)) {}

    // Values that are all there, read where they lie.
    static std::span<const InPlace> all(std::span<const T> values) {
        static_assert(sizeof(InPlace) == sizeof(T));
        return {reinterpret_cast<const InPlace*>(values.data()), values.size()};
    }

    // Nearly all bars have a value, so the compiler lays out loops for those.
    constexpr bool has_value() const { return __builtin_expect(bits() < no_bar_bits, true); }
    constexpr bool lacks_bar() const { return bits() == no_bar_bits; }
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
    static constexpr std::uint64_t nothing_bits = ~std::uint64_t{0}, no_bar_bits = nothing_bits - 1;
    constexpr std::uint64_t bits() const { return std::bit_cast<std::uint64_t>(telling_real(value_)); }
    static constexpr T marked(std::uint64_t bits) {
        const double mark = std::bit_cast<double>(bits);
        if constexpr (std::is_same_v<T, Candle>) {
            return {.open = 0.0, .high = 0.0, .low = 0.0, .close = mark, .volume = 0.0};
        } else if constexpr (std::is_same_v<T, Lines>) {
            return {mark, mark, mark, mark};  // each line is missing by itself
        } else {
            return mark;
        }
    }

    T value_ = marked(nothing_bits);
};
using MaybeReal = InPlace<double>;

// The same for a bool, in one byte. An std::optional is written as two and then copied as one word, which the
// processor can't do before both have reached its cache.
class MaybeBool {
public:
    constexpr MaybeBool() = default;
    constexpr MaybeBool(std::nullopt_t) {}
    constexpr MaybeBool(NoBar) : state_(nothing | without_bar) {}
    constexpr MaybeBool(bool value) : state_(value) {}
    constexpr MaybeBool(const std::optional<bool>& value) : state_(value ? *value : nothing) {}

    constexpr bool has_value() const { return !(state_ & nothing); }
    constexpr bool lacks_bar() const { return state_ & without_bar; }
    constexpr explicit operator bool() const { return has_value(); }
    constexpr bool operator*() const { return state_ & true; }
    constexpr bool value_or(bool other) const { return has_value() ? **this : other; }

    // False where there is no value. It still tells whether it is for want of a bar.
    constexpr MaybeBool or_false() const {
        MaybeBool value = *this;
        value.state_ &= ~nothing;
        return value;
    }

    constexpr bool operator==(const MaybeBool& other) const {
        return (state_ & ~without_bar) == (other.state_ & ~without_bar);
    }

    Json save() const { return has_value() ? Json(**this) : Json(); }
    Status load(const Json& saved) {
        std::optional<bool> value;
        const Status status = torvex::load(saved, value);
        if (status) *this = value;
        return status;
    }

private:
    static constexpr std::uint8_t nothing = 2, without_bar = 4;  // beside the bit of the value
    std::uint8_t state_ = nothing;
};

// And for what has room to spare.
template <class T>
class Spacious : public std::optional<T> {
public:
    Spacious() = default;
    Spacious(std::nullopt_t) {}
    Spacious(NoBar) : lacks_bar_(true) {}
    Spacious(T value) : std::optional<T>(std::move(value)) {}
    Spacious(std::optional<T> value) : std::optional<T>(std::move(value)) {}

    bool lacks_bar() const { return lacks_bar_; }

private:
    bool lacks_bar_ = false;
};

template <class T>
struct MaybeOf {
    using type = Spacious<T>;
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

// An atom is missing where its bar is.
template <class Value>
constexpr bool lacks_bar(const Value& value) {
    if constexpr (std::is_pointer_v<Value>) {
        return !value;
    } else {
        return value.lacks_bar();
    }
}

// Nothing, for the same reason as what is missing.
template <class Out, class Value>
constexpr Maybe<Out> nothing_like(const Value& missing) {
    return lacks_bar(missing) ? Maybe<Out>(no_bar) : Maybe<Out>();
}

// The value, or none where it is not finite.
inline MaybeReal if_finite(double value) { return std::isfinite(value) ? MaybeReal(value) : MaybeReal(); }

}  // namespace torvex
