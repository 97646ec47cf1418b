// The largest or the smallest of the last `period` samples, in the same time however long the window.
#pragma once

#include "indicators/windows/blocks.h"

namespace torvex {

enum class Extreme { max, min };

// Whether an extreme is one still beside what came later. Of equal ones the newest stays, and NaN never wins over a number.
template <Extreme extreme>
inline bool stays(double older, double newer) {
    return std::isnan(newer) || (extreme == Extreme::max ? older > newer : older < newer);
}

// What some samples come to: their extreme.
template <Extreme extreme>
struct Best {
    double value = std::numeric_limits<double>::quiet_NaN();

    static Best of(double x, double) { return {x}; }
    Best operator+(const Best& newer) const {
        return {stays<extreme>(value, newer.value) ? value : newer.value};
    }
};

// The same with its age, which is how many of them came later.
template <Extreme extreme>
struct DatedBest {
    double value = std::numeric_limits<double>::quiet_NaN();
    std::int64_t age = -1, count = 0;

    static DatedBest of(double x, double) { return {x, 0, 1}; }
    DatedBest operator+(const DatedBest& newer) const {
        const bool is_older = stays<extreme>(value, newer.value);
        return {is_older ? value : newer.value, is_older ? age + newer.count : newer.age, count + newer.count};
    }
};

template <Extreme extreme, class Part = Best<extreme>>
class WindowExtreme {
public:
    explicit WindowExtreme(std::size_t period) : samples_(period) {}

    // The extreme once `period` samples have been pushed.
    MaybeReal update(double x) {
        ++count_;
        return samples_.update(x) ? MaybeReal(samples_.whole().value) : MaybeReal();
    }
    // How many samples ago the extreme was pushed.
    std::uint64_t age() const requires std::same_as<Part, DatedBest<extreme>> { return samples_.whole().age; }
    std::uint64_t period() const { return samples_.period(); }

    void clear() {
        samples_.clear();
        count_ = 0;
    }
    Json save() const;
    Status load(const Json& saved);

private:
    Blocks<double, Part> samples_;
    std::uint64_t count_ = 0;  // of all since the start
};
template <Extreme extreme>
using DatedExtreme = WindowExtreme<extreme, DatedBest<extreme>>;

}  // namespace torvex
