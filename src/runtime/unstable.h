// A chain that is declared stable as soon as it has warmed up. Nothing else about it changes.
#pragma once

#include "runtime/chain.h"

namespace torvex {

template <class In, class Out>
class Unstable final : public Cloned<Unstable<In, Out>, In, Out> {
public:
    explicit Unstable(Chain<In, Out> inner)
        : Cloned<Unstable, In, Out>(Shape::around(inner->shape())), inner_(std::move(inner)) {}

    Maybe<Out> update(const In& input) override { return inner_->update(input); }
    Slice<Out> update_slice(Inputs<In> inputs, RoomOf<Out> room) override {
        return inner_->update_slice(inputs, room);
    }
    Maybe<Out> value() const override { return inner_->value(); }
    Readiness readiness() const override { return {inner_->readiness().warm_up_bars, 0}; }
    SeriesSet add_waits(Waits& waits) const override {
        const std::size_t first = waits.size();
        SeriesSet series = inner_->add_waits(waits);
        for (Wait& wait : std::span(waits).subspan(first)) wait.need.unstable_bars = 0;
        return series;
    }
    void reset() override { inner_->reset(); }
    void join_run(RunCells& cells) override { inner_->join_run(cells); }

    Json save_state() const override { return inner_->save_state(); }
    Status load_state(const Json& saved) override {
        if (saved.is_null()) return {};  // states written before the inner one was saved
        return inner_->load_state(saved);
    }

private:
    Chain<In, Out> inner_;
};

}  // namespace torvex
