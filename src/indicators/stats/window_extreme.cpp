#include "indicators/stats/window_extreme.h"

#include "indicators/stats/saved_window.h"

namespace torvex {
namespace {

struct SavedCandidate {
    std::uint64_t index = 0;
    double value = 0.0;

    Status load(const Json& saved) {
        if (Status status = expect_tuple(saved, 2); !status) return status;
        const Json::List& pair = *saved.list();
        if (Status status = torvex::load(pair[0], index); !status) return status;
        return torvex::load(pair[1], value, FieldKind::gappy_state);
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
WindowExtreme<extreme>::WindowExtreme(std::size_t period)
    : candidates_(room_for<Candidate>(period)), period_(period) {}

template <Extreme extreme>
WindowExtreme<extreme>::WindowExtreme(const WindowExtreme& other) : WindowExtreme(other.period_) {
    for (; size_ < other.size_; ++size_) candidates_[size_] = other.candidates_[other.slot(size_)];
    count_ = other.count_;
}

template <Extreme extreme>
Json WindowExtreme<extreme>::save() const {
    Json::List deque;
    for (std::size_t i = 0; i < size_; ++i) {
        const Candidate& candidate = candidates_[slot(i)];
        deque.push_back(Json::List{candidate.index, candidate.value});
    }
    return Json::Object{{"period", period_}, {"deque", std::move(deque)}, {"count", count_}};
}

template <Extreme extreme>
Status WindowExtreme<extreme>::load(const Json& saved) {
    WindowExtremeRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (read.period == 0) return refuse("window period must be greater than zero");
    if (Status status = expect_candidates(read); !status) return status;
    if (Status status = expect_period(read.period, period_); !status) return status;
    clear();
    for (const SavedCandidate& candidate : read.deque)
        candidates_[size_++] = {candidate.index, candidate.value};
    count_ = read.count;
    return {};
}

template class WindowExtreme<Extreme::max>;
template class WindowExtreme<Extreme::min>;

}  // namespace torvex
