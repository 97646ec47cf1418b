// A leaf that gives its input: the root of chains over plain numbers, and the bar of chains over bars. To those a row
// without any price is no bar.
#pragma once

#include "runtime/chain.h"

namespace torvex {

template <class In>
class Identity final : public Cloned<Identity<In>, In, In> {
public:
    Maybe<In> update(const In& input) override {
        if constexpr (std::is_same_v<In, Candle>) {
            if (input.has_price()) return last_ = input;  // copied only once
        }
        return last_ = lent(input);
    }
    Slice<In> update_slice(Inputs<In> inputs, Maybe<In>* room) override {
        const std::size_t count = inputs.size();
        if (count) last_ = lent(inputs[count - 1]);
        if constexpr (std::is_same_v<In, Candle>) {
            if (inputs.have_closes()) return inputs;
        }
        if constexpr (requires { Maybe<In>::all(inputs); }) {
            return Maybe<In>::all(inputs);
        } else {
            for (std::size_t i = 0; i < count; ++i) room[i] = lent(inputs[i]);
            return {room, count};
        }
    }
    Maybe<In> value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = {}; }
    void give_prices() override { of_prices_ = true; }

private:
    Maybe<In> lent(const In& input) const {
        if constexpr (std::is_same_v<In, Atom>) {
            return of_prices_ && input.candle && !input.has_price() ? nullptr : &input;
        } else if constexpr (std::is_same_v<In, Candle>) {
            return input.has_price() ? Maybe<In>(input) : Maybe<In>(no_bar);
        } else {
            return input;
        }
    }

    bool of_prices_ = false;  // whether nothing else is read of its atoms
    Maybe<In> last_{};
};

}  // namespace torvex
