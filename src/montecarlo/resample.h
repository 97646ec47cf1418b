// New orders for the bars of a run. Each is a row of as many indices as there are bars, so that it picks a path
// out of any series of that length. Rows come from one stream of random numbers, and depend on nothing else
// than its seed.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <variant>

#include "base/error.h"
#include "montecarlo/chacha.h"

namespace torvex {

// How many bars stay together, which is what a path keeps of the order that the market had. Blocks go on at the
// first bar after the last.
struct FixedBlocks {
    std::uint64_t length;  // 0 counts as 1
};
struct RandomBlocks {
    double mean_length;  // less than 1 counts as 1
};
struct SingleBars {};
using ResampleScheme = std::variant<SingleBars, FixedBlocks, RandomBlocks>;

// "iid", "moving-block" or "stationary". The block of the first does not matter.
Result<ResampleScheme> parse_scheme(std::string_view name, double block);
std::string text(const ResampleScheme& scheme);

class Resampler {
public:
    Resampler(std::uint64_t bars, const ResampleScheme& scheme, std::uint64_t seed);

    std::uint64_t bars() const { return bars_; }

    // Draws the next row, and calls emit(index) for each of its indices.
    template <class Emit>
    void draw(Emit emit) {
        if (bars_ == 0) return;
        if (restart_chance_) {
            std::uint64_t bar = random_.below(bars_);
            for (std::uint64_t i = 0; i < bars_; ++i) {
                emit(bar);
                bar = random_.real() < *restart_chance_ ? random_.below(bars_) : after(bar);
            }
        } else {
            for (std::uint64_t left = bars_; left > 0;) {
                std::uint64_t bar = random_.below(bars_);
                for (std::uint64_t i = std::min(block_, left); i > 0; --i, --left) {
                    emit(bar);
                    bar = after(bar);
                }
            }
        }
    }

private:
    std::uint64_t after(std::uint64_t bar) const { return bar + 1 == bars_ ? 0 : bar + 1; }

    std::uint64_t bars_;
    std::uint64_t block_ = 1;
    std::optional<double> restart_chance_;  // of each bar, for blocks of random length
    ChaCha8 random_;
};

}  // namespace torvex
