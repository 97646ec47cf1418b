#include "indicators/windows/window_extreme.h"

#include <ranges>

#include "indicators/windows/saved_window.h"

namespace torvex {
namespace {

struct SavedCandidate {
    std::uint64_t index = 0;
    double value = 0.0;

    Status load(const Json& saved) {
        if (Status status = expect_tuple(saved, 2); !status) return status;
        const Json::List& pair = *saved.list();
        if (Status status = torvex::load(pair[0], index); !status) return status;
        return torvex::load(pair[1], value, Reading::gappy_state);
    }
};

struct WindowExtremeRepr {
    std::uint64_t period = 0;
    std::vector<SavedCandidate> deque;
    std::uint64_t count = 0;

    static constexpr const char* name = "struct WindowExtremeRepr";
    static constexpr auto fields() {
        return std::tuple{state("period", &WindowExtremeRepr::period),
                          state("deque", &WindowExtremeRepr::deque), state("count", &WindowExtremeRepr::count)};
    }
};

Status expect_candidates(const WindowExtremeRepr& saved) {
    const std::uint64_t count = saved.count, period = saved.period;
    const SavedCandidate* previous = nullptr;
    for (const SavedCandidate& candidate : saved.deque) {
        if (candidate.index >= count) {
            return refuse(
                fill("window entry index {} is not behind the sample count {}", candidate.index, count));
        }
        if (count - candidate.index > period) {
            return refuse(fill("window entry index {} fell out of the {}-sample window ending at {}",
                               candidate.index, period, count));
        }
        if (previous && candidate.index <= previous->index) {
            return refuse("window entries are not in increasing index order");
        }
        previous = &candidate;
    }
    return {};
}

}  // namespace

template <Extreme extreme>
WindowExtreme<extreme>::WindowExtreme(std::size_t period) : ends_(room_for<Sample>(period)), period_(period) {}

template <Extreme extreme>
WindowExtreme<extreme>::WindowExtreme(const WindowExtreme& other) : WindowExtreme(other.period_) {
    std::copy_n(other.ends_.get(), std::min(other.count_, period_), ends_.get());
    place_ = other.place_;
    count_ = other.count_;
    beginning_ = other.beginning_;
}

// What is saved are the samples that can still become the extreme, oldest first: none after them displaces
// them.
template <Extreme extreme>
Json WindowExtreme<extreme>::save() const {
    std::vector<Sample> candidates;
    for (std::uint64_t index = count_; index > count_ - std::min(count_, period_);) {
        const Sample& sample = ends_[--index % period_];
        const bool is_held = sample.index == index;  // otherwise a later one of its block stands here
        if (is_held && (candidates.empty() || better(sample, candidates.back()).index == index))
            candidates.push_back(sample);
    }
    Json::List deque;
    for (const Sample& sample : candidates | std::views::reverse)
        deque.push_back(Json::List{sample.index, torvex::save(sample.value)});
    return Json::Object{{"period", period_}, {"deque", std::move(deque)}, {"count", count_}};
}

template <Extreme extreme>
Status WindowExtreme<extreme>::load(const Json& saved) {
    WindowExtremeRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (read.period == 0) return refuse("window period must be greater than zero");
    if (Status status = expect_candidates(read); !status) return status;
    if (Status status = expect_period(read.period, period_); !status) return status;
    count_ = read.count;
    place_ = count_ % period_;
    // Each candidate also stands for the samples before it, which it has displaced.
    Sample newer{count_ - 1, std::numeric_limits<double>::quiet_NaN()};
    for (std::uint64_t index = count_; index > count_ - std::min(count_, period_);) {
        --index;
        if (!read.deque.empty() && read.deque.back().index == index) {
            newer = {index, read.deque.back().value};
            read.deque.pop_back();
        }
        ends_[index % period_] = newer;
    }
    if (place_ > 0) beginning_ = ends_[0];
    return {};
}

template class WindowExtreme<Extreme::max>;
template class WindowExtreme<Extreme::min>;

}  // namespace torvex
