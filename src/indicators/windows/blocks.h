// What the last `period` samples come to together, in the same time however long the window.
#pragma once

#include "indicators/windows/ring.h"

namespace torvex {

// Where the distances of samples are counted from.
inline double origin_of(double sample) { return std::isfinite(sample) ? sample : 0.0; }
inline std::array<double, 2> origin_of(const std::array<double, 2>& pair) {
    return {origin_of(pair[0]), origin_of(pair[1])};
}

// The samples come in blocks of `period`, and a window is the end of one block and the beginning of the next. What the
// beginning comes to grows with it; that of all ends is found when the next block begins, in one pass backwards. Nothing is
// ever taken out again: so nothing that has left the window leaves a trace, such as a rounding error.
//
// What samples come to is a Part:
//
//     Part()                    of none
//     Part::of(sample, origin)  of one. The origin is the first sample of the newer block. It is in every window for which it
//                               is used, so that no spread is much smaller than the distances that it is reckoned from
//     older + newer             of two parts that follow each other
template <class Sample, class Part>
class Blocks {
public:
    explicit Blocks(std::size_t period) : window_(period), ends_(room_for<Part>(period + 1)) {
        ends_[period] = Part();
    }
    Blocks(const Blocks& other) : Blocks(other.period()) {
        window_ = other.window_;
        add_up();
    }
    Blocks(Blocks&&) noexcept = default;
    Blocks& operator=(Blocks&&) noexcept = default;

    // Whether the window is full now.
    bool update(const Sample& sample) {
        if (window_.next_slot() == 0) begin(sample);
        beginning_ = beginning_ + Part::of(sample, origin_);
        window_.push(sample);
        return window_.is_full();
    }
    // The same for several samples while it is full, each of which is sample(i): calls
    // read(i, whole, origin) for each.
    void update_all(std::size_t count, auto sample, auto read) {
        for (std::size_t i = 0; i < count;) {
            const std::size_t slot = window_.next_slot(), end = i + std::min(count - i, period() - slot);
            if (slot == 0) begin(sample(i));
            const Part* later = ends_.get() + slot;
            Sample* held = window_.replace_oldest(end - i);
            Part beginning = beginning_;
            for (const Sample origin = origin_; i < end; ++i) {
                *held = sample(i);
                beginning = beginning + Part::of(*held++, origin);
                read(i, *++later + beginning, origin);
            }
            beginning_ = beginning;
        }
    }

    std::size_t period() const { return window_.capacity(); }
    bool is_full() const { return window_.is_full(); }
    const Ring<Sample>& window() const { return window_; }

    Part whole() const { return ends_[window_.first_slot()] + beginning_; }
    const Sample& origin() const { return origin_; }

    void clear() { window_.clear(); }
    // Holds these samples, the oldest first, and goes on with the same bits as the window that was saved.
    void assign(std::span<const Sample> samples, std::size_t first_slot) {
        window_.assign(samples, first_slot);
        add_up();
    }
    Json save() const { return window_.save(); }
    Status load(const Json& saved) {
        Status status = window_.load(saved);
        add_up();
        return status;
    }

private:
    void begin(const Sample& sample) {
        origin_ = origin_of(sample);
        beginning_ = ends_[0] = Part();
        if (window_.is_full()) find_ends(window_.slots(), origin_, ends_.get());
    }
    // Takes no reference to the window, so that the loop around it can keep that in registers.
    static void find_ends(std::span<const Sample> samples, const Sample origin, Part* ends) {
        Part end;
        for (std::size_t slot = samples.size(); --slot > 0;)
            ends[slot] = end = Part::of(samples[slot], origin) + end;
    }
    void add_up() {
        const auto samples = window_.slots();
        if (samples.empty()) return;
        begin(samples[0]);
        const std::size_t place = window_.next_slot() ? window_.next_slot() : samples.size();
        for (const Sample& sample : samples.first(place)) beginning_ = beginning_ + Part::of(sample, origin_);
    }

    Ring<Sample> window_;
    Part beginning_;
    // From each slot to the last. It stands between the reals: side by side, the compiler would keep them as pairs.
    Room<Part> ends_;
    Sample origin_{};
};

}  // namespace torvex
