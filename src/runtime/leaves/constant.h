// A leaf that gives the same value on every bar, also before the first.
#pragma once

#include <vector>

#include "runtime/chain.h"

namespace torvex {

template <class In, class Out>
class Constant final : public Cloned<Constant<In, Out>, In, Out> {
public:
    explicit Constant(Out constant)
        : Cloned<Constant, In, Out>(shape_of(constant)),
          slice_(std::make_shared<const std::vector<Maybe<Out>>>(kSlice, std::move(constant))) {}

    Maybe<Out> update(const In&) override { return value(); }
    Slice<Out> update_slice(Inputs<In> inputs, Maybe<Out>*) override {
        return Slice<Out>(*slice_).first(inputs.size());
    }
    Maybe<Out> value() const override { return slice_->front(); }
    Readiness readiness() const override { return {}; }
    void reset() override {}

private:
    static Shape shape_of(const Out& constant) {
        Shape shape{.reads_input = false};
        if constexpr (std::is_same_v<Out, double>) shape.range = {constant, constant};
        return shape;
    }

    std::shared_ptr<const std::vector<Maybe<Out>>> slice_;  // lent to every slice, and shared by all copies
};

template <class In>
using Value = Constant<In, double>;
template <class In>
using ValueStr = Constant<In, SharedText>;

}  // namespace torvex
