// The largest or the smallest of the last `period` samples, in constant time however long the window.
#pragma once

#include "indicators/stats/ring.h"

namespace torvex {

enum class Extreme { max, min };

// Holds the samples that can still become the extreme, oldest first: each is beaten by every one before it. Of
// equal extremes the newest stays. NaN never wins over a number.
template <Extreme extreme>
class WindowExtreme {
public:
    struct Candidate {
        std::uint64_t index;  // counts the samples since the start
        double value;
    };

    explicit WindowExtreme(std::size_t period);

    // The extreme once `period` samples have been pushed.
    MaybeReal update(double x) {
        const std::uint64_t index = count_++;
        if (size_ > 0 && index - front().index >= period_) {
            first_ = slot(1);
            --size_;
        }
        while (size_ > 0 && displaces(x, candidates_[slot(size_ - 1)].value)) --size_;
        candidates_[slot(size_++)] = {index, x};
        return count_ < period_ ? MaybeReal() : front().value;
    }

    std::uint64_t period() const { return period_; }
    const Candidate& front() const { return candidates_[first_]; }
    // How many samples ago the extreme was pushed.
    std::uint64_t age() const { return count_ - 1 - front().index; }

    void clear() { first_ = size_ = count_ = 0; }
    Json save() const;
    Status load(const Json& saved);

    WindowExtreme(const WindowExtreme& other);
    WindowExtreme(WindowExtreme&&) noexcept = default;
    WindowExtreme& operator=(WindowExtreme&&) noexcept = default;

private:
    static bool displaces(double x, double held) {
        return (extreme == Extreme::max ? x >= held : x <= held) || (std::isnan(held) && !std::isnan(x));
    }
    std::size_t slot(std::size_t position) const {
        position += first_;
        return position < period_ ? position : position - period_;
    }

    Room<Candidate> candidates_;
    std::uint64_t period_, first_ = 0, size_ = 0, count_ = 0;
};

}  // namespace torvex
