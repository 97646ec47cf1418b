// The largest or the smallest of the last `period` samples, in the same time however long the window.
#pragma once

#include "indicators/windows/ring.h"

namespace torvex {

enum class Extreme { max, min };

// The samples come in blocks of `period`, and a window is the end of one block and the beginning of the next.
// The extreme of the beginning grows with it; those of all ends are found when the block is complete, in one
// pass backwards. So no branch depends on which of two prices is the larger, which the processor could not
// predict.
//
// Of equal extremes the newest stays. NaN never wins over a number.
template <Extreme extreme>
class WindowExtreme {
public:
    struct Sample {
        std::uint64_t index;  // counts the samples since the start
        double value;
    };

    explicit WindowExtreme(std::size_t period);

    // The extreme once `period` samples have been pushed.
    MaybeReal update(double x) {
        const Sample newest{count_++, x};
        beginning_ = place_ == 0 ? newest : better(beginning_, newest);
        ends_[place_] = newest;
        if (++place_ == period_) {
            while (--place_ > 0) ends_[place_ - 1] = better(ends_[place_ - 1], ends_[place_]);
        }
        return count_ < period_ ? MaybeReal() : front().value;
    }

    std::uint64_t period() const { return period_; }
    // How many samples ago the extreme was pushed.
    std::uint64_t age() const { return count_ - 1 - front().index; }

    void clear() { place_ = count_ = 0; }
    Json save() const;
    Status load(const Json& saved);

    WindowExtreme(const WindowExtreme& other);
    WindowExtreme(WindowExtreme&&) noexcept = default;
    WindowExtreme& operator=(WindowExtreme&&) noexcept = default;

private:
    static Sample better(const Sample& older, const Sample& newer) {
        if (std::isnan(newer.value)) [[unlikely]]
            return older;
        const bool stays = extreme == Extreme::max ? older.value > newer.value : older.value < newer.value;
        return {newer.index - (newer.index - older.index) * stays, stays ? older.value : newer.value};
    }
    Sample front() const { return place_ == 0 ? ends_[0] : better(ends_[place_], beginning_); }

    // Before `place_` the samples of the current block, from there on the ends of the last one.
    Room<Sample> ends_;
    std::uint64_t period_, place_ = 0, count_ = 0;
    Sample beginning_;
};

}  // namespace torvex
