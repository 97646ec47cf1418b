// The one way in which the values of a table are summed: the same values give the same bits, whatever order the
// table holds them in. Two wallets with the same positions therefore report the same equity.
#pragma once

#include <bit>
#include <cstdint>
#include <ranges>
#include <vector>

namespace torvex {

// A real as an integer that sorts as the real does; negative NaN comes first and positive NaN last. The same
// step leads back.
constexpr std::int64_t sort_key(std::int64_t bits) {
    return bits ^ static_cast<std::int64_t>(static_cast<std::uint64_t>(bits >> 63) >> 1);
}

// Adds the keys' reals to the start, smallest first.
double sum_sorted(double start, std::vector<std::int64_t>& keys);

// Room for the keys of one sum, kept by each thread because the equity is asked for on every bar.
std::vector<std::int64_t>& no_keys();

// Of a single one.
inline double marked_sum(double start, double only) { return only == 0.0 ? start : start + only; }

template <std::ranges::input_range Values>
double marked_sum(double start, Values&& values) {
    double only = 0.0;  // most accounts hold one symbol, whose value needs neither room nor order
    std::vector<std::int64_t>* keys = nullptr;
    const auto add_key = [&](double value) { keys->push_back(sort_key(std::bit_cast<std::int64_t>(value))); };
    for (const double value : values) {
        if (value == 0.0) continue;
        if (!keys && only == 0.0) {
            only = value;
            continue;
        }
        if (!keys) {
            keys = &no_keys();
            add_key(only);
        }
        add_key(value);
    }
    if (keys) return sum_sorted(start, *keys);
    return marked_sum(start, only);
}

}  // namespace torvex
