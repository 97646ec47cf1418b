// A leaf that gives the same value on every bar, also before the first.
#pragma once

#include "runtime/chain.h"

namespace torvex {

template <class In, class Out>
class Constant final : public Cloned<Constant<In, Out>, In, Out> {
public:
    explicit Constant(Out constant) : constant_(std::move(constant)) {}

    Maybe<Out> update(const In&) override { return constant_; }
    void update_slice(std::span<const In> inputs, Maybe<Out>* outputs) override {
        std::fill_n(outputs, inputs.size(), Maybe<Out>(constant_));
    }
    Maybe<Out> value() const override { return constant_; }
    Readiness readiness() const override { return {}; }
    void reset() override {}

private:
    Out constant_;
};

template <class In>
using Value = Constant<In, double>;
template <class In>
using ValueStr = Constant<In, SharedText>;

}  // namespace torvex
