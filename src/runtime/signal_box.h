// A signal as the operand of another: false while it has no value, so that whatever combines it is always
// ready.
#pragma once

#include "runtime/chain.h"

namespace torvex {

template <class In>
class SignalBox final : public Cloned<SignalBox<In>, In, bool> {
public:
    explicit SignalBox(Chain<In, bool> inner)
        : Cloned<SignalBox, In, bool>(Shape::around(inner->shape())), inner_(std::move(inner)) {}

    MaybeBool update(const In& input) override { return inner_->update(input).or_false(); }
    Slice<bool> update_slice(Inputs<In> inputs, MaybeBool* room) override {
        const Slice<bool> values = inner_->update_slice(inputs, room);
        std::ranges::transform(values, room, &MaybeBool::or_false);
        return {room, inputs.size()};
    }
    MaybeBool value() const override { return inner_->value().or_false(); }
    Readiness readiness() const override { return inner_->readiness(); }
    SeriesSet add_waits(Waits& waits) const override { return inner_->add_waits(waits); }
    void reset() override { inner_->reset(); }
    void join_run(RunCells& cells) override { inner_->join_run(cells); }

    Json save_state() const override { return inner_->save_state(); }
    Status load_state(const Json& saved) override { return inner_->load_state(saved); }

private:
    Chain<In, bool> inner_;
};

}  // namespace torvex
