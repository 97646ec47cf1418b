// What chains take and give for several bars at once. Whatever lies somewhere is read there.
#pragma once

#include <memory>
#include <type_traits>

#include "market/atoms.h"
#include "runtime/maybe.h"

namespace torvex {

// The most bars in one slice.
inline constexpr std::size_t kSlice = 128;

// Bars of which some may be missing.
class MaybeBars {
public:
    MaybeBars(const Bars& bars) : bars_(bars) {}
    MaybeBars(const Maybe<Candle>* first, std::size_t size) : bars_(&**first, sizeof(Candle), size) {}

    std::size_t size() const { return bars_.size(); }
    Maybe<Candle> operator[](std::size_t i) const { return bars_[i]; }
    Maybe<Candle> back() const { return (*this)[size() - 1]; }
    const Bars& bars() const { return bars_; }

private:
    Bars bars_;
};

// The lines of some bars, each in a column of its own, as they are read.
struct LineColumns {
    std::array<MaybeReal*, Lines::most> line;

    struct Row {
        const LineColumns& columns;
        std::size_t i;

        operator Maybe<Lines>() const {
            const auto& line = columns.line;
            return Lines(*line[0][i], *line[1][i], *line[2][i], *line[3][i]);
        }
        void operator=(const Maybe<Lines>& lines) const {
#pragma GCC unroll 4
            for (std::size_t which = 0; which < Lines::most; ++which) columns.line[which][i] = (*lines)[which];
        }
    };
    Row operator[](std::size_t i) const { return {*this, i}; }
};
class MaybeLines {
public:
    MaybeLines(const LineColumns& columns, std::size_t size) : columns_(columns), size_(size) {}

    std::size_t size() const { return size_; }
    Maybe<Lines> operator[](std::size_t i) const { return columns_[i]; }
    Maybe<Lines> back() const { return columns_[size_ - 1]; }
    std::span<const MaybeReal> line(std::size_t which) const { return {columns_.line[which], size_}; }

private:
    LineColumns columns_;
    std::size_t size_;
};

template <class T, class Special, class Its, class Other>
using If = std::conditional_t<std::is_same_v<T, Special>, Its, Other>;

// The inputs of one slice.
template <class In>
using Inputs = If<In, Candle, Bars, If<In, Atom, Atoms, std::span<const In>>>;

// The outputs of one slice, and where a chain may put them.
template <class Out>
using Slice = If<Out, Candle, MaybeBars, If<Out, Lines, MaybeLines, std::span<const Maybe<Out>>>>;
template <class Out>
using RoomOf = If<Out, Lines, LineColumns, Maybe<Out>*>;

// Whether none of them is missing for certain: whatever marks that is a NaN.
inline bool are_there(std::span<const MaybeReal> reals) {
    return are_numbers(&**reals.data(), 1, reals.size());
}
inline bool are_there(const MaybeBars& bars) { return bars.bars().have_closes(); }
inline bool are_there(const MaybeLines& lines) { return are_there(lines.line(0)); }

// Room for one slice of outputs. It is not filled ahead, which would take as long as many an indicator.
template <class Out>
class SliceRoom {
public:
    SliceRoom() {
        if constexpr (!is_plain) std::uninitialized_default_construct_n(at_, size);
    }
    ~SliceRoom() {
        if constexpr (!is_plain) std::destroy_n(at_, size);
    }
    SliceRoom(const SliceRoom&) = delete;

    operator RoomOf<Out>() {
        if constexpr (are_lines) {
            return {at_, at_ + kSlice, at_ + 2 * kSlice, at_ + 3 * kSlice};
        } else {
            return at_;
        }
    }

private:
    static constexpr bool are_lines = std::is_same_v<Out, Lines>,
                          is_plain = std::is_trivially_copyable_v<Maybe<Out>>;
    static constexpr std::size_t size = are_lines ? Lines::most * kSlice : kSlice;
    union {
        std::conditional_t<are_lines, MaybeReal, Maybe<Out>> at_[size];
    };
};

}  // namespace torvex
