// A leaf that gives its input: the root of chains over plain numbers, and the bar of chains over bars.
#pragma once

#include "runtime/chain.h"

namespace torvex {

template <class In>
class Identity final : public Cloned<Identity<In>, In, In> {
public:
    Maybe<In> update(const In& input) override { return last_ = lent(input); }
    Slice<In> update_slice(Inputs<In> inputs, Maybe<In>* room) override {
        const std::size_t count = inputs.size();
        if (count) last_ = lent(inputs[count - 1]);
        if constexpr (std::is_same_v<In, Candle>) {
            if (const auto candles = inputs.candles(); !candles.empty()) return Maybe<In>::all(candles);
        } else if constexpr (requires { Maybe<In>::all(inputs); }) {
            return Maybe<In>::all(inputs);
        }
#pragma GCC unroll 8
        for (std::size_t i = 0; i < count; ++i) std::construct_at(room + i, lent(inputs[i]));
        return {room, count};
    }
    Maybe<In> value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = {}; }

private:
    // Returned by reference, so that a candle is copied only once.
    static decltype(auto) lent(const In& input) {
        if constexpr (std::is_pointer_v<Maybe<In>>) {
            return &input;
        } else {
            return (input);
        }
    }

    Maybe<In> last_{};
};

}  // namespace torvex
