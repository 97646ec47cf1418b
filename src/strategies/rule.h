// What a strategy goes by: a chain over the bars of its run. One that reads nothing of the run itself is computed for many
// of the bars ahead at once, which is much quicker than one by one.
#pragma once

#include <cstring>

#include "runtime/chain.h"
#include "snapshot/bars_ahead.h"

namespace torvex {

template <class Out>
class Rule : public Chain<Snapshot, Out> {
public:
    using Chain = torvex::Chain<Snapshot, Out>;
    using Chain::Chain;
    Rule(Chain chain) : Chain(std::move(chain)) {}

    // Takes a bar in. Whoever does so takes in all that were known behind it as well, one after another.
    void update(const BarsAhead& bars) {
        if (++place_ >= known_) compute(bars);
    }
    // On how many of the bars behind the current one a signal is known not to hold, up to a number of them.
    std::size_t quiet_bars(std::size_t most) const {
        if (known_ == 0) return 0;
        if (holds_at_ <= place_) holds_at_ = next_that_holds();
        return std::min(most, holds_at_ - place_ - 1);
    }
    // The same with the bar behind them, if that is known.
    std::size_t bars_until_one_holds(std::size_t most) const {
        const std::size_t quiet = quiet_bars(most);
        return quiet + knows(quiet + 1);
    }
    // Takes in some of those bars at once, if it has been computed for them.
    bool knows(std::size_t bars) const { return place_ + bars < known_; }
    void pass(std::size_t bars) { place_ += bars; }

    Maybe<Out> value() const { return known_ > 0 ? values_[place_] : (*this)->value(); }

    void clear() {
        known_ = 0;
        Chain::clear();
    }
    Status load(const Json& saved) {
        known_ = 0;
        return Chain::load(saved);
    }

private:
    std::size_t next_that_holds() const {
        // Searched byte by byte this would be a good part of a run.
        const MaybeBool* next = values_.data() + place_ + 1;
        const void* fires =
            std::memchr(next, std::bit_cast<unsigned char>(MaybeBool(true)), known_ - place_ - 1);
        return fires ? static_cast<const MaybeBool*>(fires) - values_.data() : known_;
    }

    void compute(const BarsAhead& bars) {
        DynIndicator<Snapshot, Out>& chain = **this;
        place_ = known_ = holds_at_ = 0;
        if (chain.shape().by_row || chain.shape().lags) return void(chain.update(bars.now()));
        values_.resize(kSlice);  // on the first bar, and never again
        if (bars.size() == 1) return void(chain.update(bars.now()));
        const Slice<Out> slice = chain.update_slice(bars.first(std::min(bars.size(), kSlice)), values_.data());
        if (slice.data() != values_.data()) std::copy_n(slice.data(), slice.size(), values_.data());
        known_ = slice.size();
    }

    std::vector<Maybe<Out>> values_;  // of the bars that were known when the last of them was computed
    std::size_t place_ = 0, known_ = 0;
    mutable std::size_t holds_at_ = 0;  // the next place at which a signal does, once somebody has asked
};

using Signal = Rule<bool>;
using Source = Rule<double>;

}  // namespace torvex
