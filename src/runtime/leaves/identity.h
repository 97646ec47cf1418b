// A leaf that gives its input: the root of chains over plain numbers, and the bar of chains over bars.
#pragma once

#include "runtime/chain.h"

namespace torvex {

template <class In>
class Identity final : public Cloned<Identity<In>, In, In> {
public:
    Maybe<In> update(const In& input) override { return last_ = lent(input); }
    Slice<In> update_slice(std::span<const In> inputs, Maybe<In>* room) override {
        if (!inputs.empty()) last_ = lent(inputs.back());
        if constexpr (requires { Maybe<In>::all(inputs); }) {
            return Maybe<In>::all(inputs);
        } else {
            Maybe<In>* output = room;
#pragma GCC unroll 8
            for (const In& input : inputs) std::construct_at(output++, lent(input));
            return {room, inputs.size()};
        }
    }
    Maybe<In> value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = {}; }

private:
    // By reference, so that a bar is copied once.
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
