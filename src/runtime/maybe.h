// What one step of an indicator gives: a value or nothing. An atom is lent and not copied, so that reading a
// bar touches no reference count; it may be read until the input of the step goes away.
#pragma once

#include <array>
#include <bit>
#include <optional>

#include "base/fields.h"
#include "market/atom.h"

namespace torvex {

// An optional real in the space of a real, so that chains pass values in registers and slices are plain arrays.
// Nothing is a NaN of our own, with a payload that no arithmetic produces; every other NaN is a value.
class MaybeReal {
public:
    constexpr MaybeReal() = default;
    constexpr MaybeReal(std::nullopt_t) {}
    constexpr MaybeReal(double value) : value_(value) {}
    constexpr MaybeReal(const std::optional<double>& value) : value_(value ? *value : nothing) {}

    // Loops are laid out for the bars that have a value, as nearly all have.
    constexpr bool has_value() const {
        return __builtin_expect(std::bit_cast<std::uint64_t>(value_) != nothing_bits, true);
    }
    constexpr explicit operator bool() const { return has_value(); }
    constexpr double operator*() const { return value_; }
    constexpr double value_or(double other) const { return has_value() ? value_ : other; }

    Json save() const { return has_value() ? Json(value_) : Json(); }
    Status load(const Json& saved) {
        std::optional<double> value;
        const Status status = torvex::load(saved, value);
        if (status) *this = value;
        return status;
    }

    friend constexpr bool operator==(MaybeReal left, MaybeReal right) {
        return left.has_value() == right.has_value() && (!left.has_value() || left.value_ == right.value_);
    }

private:
    static constexpr std::uint64_t nothing_bits = 0x7ff8'6e6f'7468'696e;  // a quiet NaN that spells "nothin"
    static constexpr double nothing = std::bit_cast<double>(nothing_bits);

    double value_ = nothing;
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
struct MaybeOf<Atom> {
    using type = const Atom*;
};
template <class T>
using Maybe = typename MaybeOf<T>::type;

// What is left of a result when only a finite one counts.
inline MaybeReal if_finite(double value) { return std::isfinite(value) ? MaybeReal(value) : MaybeReal(); }

// The values that a multi-output indicator gives together, in the order of its line names.
struct Lines {
    static constexpr std::size_t most = 4;
    std::array<double, most> value;

    double operator[](std::size_t line) const { return value[line]; }
};

}  // namespace torvex
