// Some bars of one series, wherever they lie: candle after candle, or in a column for each price.
#pragma once

#include <array>
#include <span>

#include "market/candle.h"

namespace torvex {

// Whether some reals are surely numbers. A NaN among them would make their sum NaN, and four sums go side by side.
inline bool are_numbers(const double* first, std::size_t distance, std::size_t size) {
    std::array<double, 4> sums{};
    for (; size >= 4; size -= 4, first += 4 * distance) {
        for (std::size_t i = 0; i < 4; ++i) sums[i] += first[i * distance];
    }
    for (; size > 0; --size, first += distance) sums[0] += *first;
    return !std::isnan((sums[0] + sums[1]) + (sums[2] + sums[3]));
}

class Bars {
public:
    // Where the open, high, low, close and volume of the first bar lie.
    using Prices = std::array<const double*, 5>;

    Bars(std::span<const Candle> candles) : Bars(candles.data(), sizeof(Candle), candles.size()) {}

    // Candles within larger objects: `distance` bytes lie from one to the next.
    Bars(const Candle* first, std::size_t distance, std::size_t size)
        : Bars({&first->open, &first->high, &first->low, &first->close, &first->volume},
               distance / sizeof(double), size) {}

    static Bars in_columns(Prices columns, std::size_t size) { return Bars(columns, 1, size); }

    std::size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }

    // Whether each of them has a price for certain, as a close is one.
    bool have_closes() const { return are_numbers(first_[3], stride_, size_); }

    // Whoever reads one price of it loads no other.
    Candle operator[](std::size_t bar) const {
        const auto price = [&](std::size_t which) { return first_[which][bar * stride_]; };
        return {price(0), price(1), price(2), price(3), price(4)};
    }

    // All bars as they lie, if they lie candle after candle.
    std::span<const Candle> candles() const {
        if (stride_ != sizeof(Candle) / sizeof(double)) return {};
        return {reinterpret_cast<const Candle*>(first_[0]), size_};
    }
    // One price of all bars, if it lies in a column.
    std::span<const double> column(std::size_t price) const {
        if (stride_ != 1) return {};
        return {first_[price], size_};
    }

private:
    Bars(Prices first, std::size_t stride, std::size_t size) : first_(first), stride_(stride), size_(size) {}

    Prices first_;
    std::size_t stride_, size_;
};

}  // namespace torvex
