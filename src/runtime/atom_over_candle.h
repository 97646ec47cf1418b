// A chain over candles, run on the candles of atoms. An atom without one is no bar to it.
#pragma once

#include "runtime/wrapped.h"

namespace torvex {

template <class Out>
class AtomOverCandle final : public Cloned<AtomOverCandle<Out>, Atom, Out> {
public:
    explicit AtomOverCandle(Chain<Candle, Out> inner)
        : Cloned<AtomOverCandle, Atom, Out>(Shape::over({inner->shape()})), inner_(std::move(inner)) {}

    Maybe<Out> update(const Atom& atom) override {
        return last_ = atom.candle ? inner_->update(*atom.candle) : Maybe<Out>(no_bar);
    }
    Slice<Out> update_slice(Atoms atoms, RoomOf<Out> room) override {
        const std::optional<Bars> bars = atoms.bars();
        if (!bars) return DynIndicator<Atom, Out>::update_slice(atoms, room);
        const Slice<Out> outputs = inner_->update_slice(*bars, room);
        last_ = outputs.back();
        return outputs;
    }
    Maybe<Out> value() const override { return last_; }
    Readiness readiness() const override { return inner_->readiness(); }
    void reset() override {
        inner_->reset();
        last_ = {};
    }
    void join_run(RunCells& cells) override { inner_->join_run(cells); }

    Json save_state() const override { return save_wrapped(inner_, last_); }
    Status load_state(const Json& saved) override { return load_wrapped(saved, inner_, last_); }

private:
    Chain<Candle, Out> inner_;
    Maybe<Out> last_{};
};

}  // namespace torvex
