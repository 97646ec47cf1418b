#include "indicators/windows/window_extreme.h"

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

// What is saved are the samples that can still become the extreme, oldest first: none after them displaces
// them.
template <Extreme extreme, class Part>
Json WindowExtreme<extreme, Part>::save() const {
    const std::vector<double> samples = samples_.window().values();
    Json::List deque;
    double later = std::numeric_limits<double>::quiet_NaN();
    for (std::size_t place = samples.size(); place-- > 0;) {
        if (!std::isnan(later) && !wins<extreme>(samples[place], later)) continue;
        later = samples[place];
        deque.push_back(Json::List{count_ - samples.size() + place, torvex::save(later)});
    }
    std::ranges::reverse(deque);
    return Json::Object{{"period", period()}, {"deque", std::move(deque)}, {"count", count_}};
}

template <Extreme extreme, class Part>
Status WindowExtreme<extreme, Part>::load(const Json& saved) {
    WindowExtremeRepr read;
    if (Status status = torvex::load(saved, read); !status) return status;
    if (read.period == 0) return refuse("window period must be greater than zero");
    if (Status status = expect_candidates(read); !status) return status;
    if (Status status = expect_period(read.period, period()); !status) return status;
    // Each candidate also stands for the samples before it, which it has displaced.
    std::vector<double> samples(std::min(read.count, read.period));
    double later = std::numeric_limits<double>::quiet_NaN();
    for (std::size_t place = samples.size(); place-- > 0;) {
        if (!read.deque.empty() && read.deque.back().index == read.count - samples.size() + place) {
            later = read.deque.back().value;
            read.deque.pop_back();
        }
        samples[place] = later;
    }
    count_ = read.count;
    samples_.assign(samples, count_ % period());
    return {};
}

template class WindowExtreme<Extreme::max>;
template class WindowExtreme<Extreme::min>;
template class WindowExtreme<Extreme::max, DatedBest<Extreme::max>>;
template class WindowExtreme<Extreme::min, DatedBest<Extreme::min>>;

}  // namespace torvex
