// The largest or the smallest of the last `period` samples, in the same time however long the window.
#pragma once

#include "indicators/windows/blocks.h"

namespace torvex {

enum class Extreme { max, min };

template <Extreme extreme>
constexpr bool wins(double x, double over) {
    return extreme == Extreme::max ? x > over : x < over;
}

// What some samples come to: their extreme. NaN never wins over a number. Written so that the processor has an instruction for
// each step.
template <Extreme extreme>
struct Best {
    static constexpr double infinity = std::numeric_limits<double>::infinity();
    static constexpr double none = extreme == Extreme::max ? -infinity : infinity;
    double value = none;

    static double of(double x, double) { return x; }
    friend Best operator+(double x, const Best& newer) {
        return {wins<extreme>(x, newer.value) ? x : newer.value};
    }
    friend Best operator+(const Best& older, double x) { return x + older; }
    friend Best operator+(const Best& older, const Best& newer) { return older.value + newer; }
};

// The same with its age, which is how many of them came later. Of equal ones the newest stays.
template <Extreme extreme>
struct DatedBest {
    double value = std::numeric_limits<double>::quiet_NaN();
    std::int64_t age = -1, count = 0;

    static DatedBest of(double x, double) { return {x, 0, 1}; }
    DatedBest operator+(const DatedBest& newer) const {
        const bool is_older = std::isnan(newer.value) || wins<extreme>(value, newer.value);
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
        if (!samples_.update(x)) return {};
        const double value = samples_.whole().value;
        if constexpr (requires { Part::none; }) {
            if (value == Part::none && !holds(value)) return std::numeric_limits<double>::quiet_NaN();
        }
        return value;
    }
    // The same for several numbers at once, each of which is sample(i).
    void update_all(std::size_t count, auto sample, auto* extremes) {
        count_ += count;
        samples_.update_all(
            count, sample, [extremes](std::size_t i, const Part& whole, double) { extremes[i] = whole.value; });
    }
    bool is_full() const { return samples_.is_full(); }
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
    bool holds(double x) const { return std::ranges::count(samples_.window().slots(), x) > 0; }

    Blocks<double, Part> samples_;
    std::uint64_t count_ = 0;  // of all since the start
};
template <Extreme extreme>
using DatedExtreme = WindowExtreme<extreme, DatedBest<extreme>>;

}  // namespace torvex
