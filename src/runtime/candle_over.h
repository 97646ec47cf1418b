// An indicator over coarser bars: the outer chain builds candles out of what it is fed, and the inner chain
// advances only when a candle is complete. On the bars in between there is no value.
#pragma once

#include "runtime/component.h"
#include "snapshot/snapshot.h"

namespace torvex {

template <class In, class Out>
class CandleOver final : public Cloned<CandleOver<In, Out>, In, Out> {
public:
    CandleOver(Chain<In, Candle> outer, Chain<In, Out> inner)
        : Cloned<CandleOver, In, Out>(shape_over(outer->shape(), inner->shape())),
          outer_(std::move(outer)),
          inner_(std::move(inner)) {
        // The lines of a shared indicator advance together, and the inner ones not on every bar.
        RunCells cells(RunCells::Taken::lines);
        inner_->join_run(cells);
    }

    Maybe<Out> update(const In& input) override {
        built_.clear();
        return follow(outer_->update(input));
    }
    Slice<Out> update_slice(Inputs<In> inputs, RoomOf<Out> room) override {
        built_.clear();
        built_.reserve(inputs.size());  // atoms lent out of it stay where they are
        if (this->shape().by_row) {
            for (std::size_t i = 0; i < inputs.size(); ++i) room[i] = follow(outer_->update(inputs[i]));
        } else {
            SliceRoom<Candle> room_for_bars;
            const Slice<Candle> bars = outer_->update_slice(inputs, room_for_bars);
            for (std::size_t i = 0; i < inputs.size(); ++i) room[i] = follow(bars[i]);
        }
        return {room, inputs.size()};
    }

    Maybe<Out> value() const override { return last_; }
    Readiness readiness() const override {
        const Readiness outer = outer_->readiness(), inner = inner_->readiness();
        const std::uint64_t further_bars = std::max<std::uint64_t>(inner.warm_up_bars, 1) - 1;
        return {saturating_add(outer.warm_up_bars, further_bars),
                saturating_add(outer.unstable_bars, inner.unstable_bars)};
    }
    void reset() override {
        clear_fields(*this);
        last_ = {};
    }
    void join_run(RunCells& cells) override { join_fields(*this, cells); }

    static constexpr auto fields() {
        return std::tuple{bare_part("outer", &CandleOver::outer_), bare_part("inner", &CandleOver::inner_)};
    }
    Json save_state() const override {
        Json::Object state;
        save_fields(*this, state);
        if constexpr (is_reading<Out>) save_reading(last_, state);
        return state;
    }
    Status load_state(const Json& saved) override {
        if (saved.is_null()) return {};  // states written before the chain over built bars was saved
        if (!saved.object()) return refuse("expected an object with `outer` and `inner`");
        Status status = load_parts(saved, *this);
        if constexpr (is_reading<Out>) load_reading(saved, last_);
        return status;
    }

private:
    // What the inner chain reads is built out of the series of the outer one.
    static Shape shape_over(const Shape& outer, const Shape& inner) {
        Shape shape = Shape::over({outer, inner});
        shape.series = outer.series;
        return shape;
    }
    // A built bar has neither a time nor overlays: they belong to the bars it was built from.
    static In input_of(const Candle& bar) {
        Atom atom{bar, {}, {}};
        if constexpr (std::is_same_v<In, Snapshot>) {
            return Snapshot::of_atom(std::move(atom));
        } else {
            return atom;
        }
    }

    Maybe<Out> follow(const Maybe<Candle>& bar) {
        last_ = bar ? inner_->update(built_.emplace_back(input_of(*bar))) : nothing_like<Out>(bar);
        return last_;
    }

    Chain<In, Candle> outer_;
    Chain<In, Out> inner_;
    std::vector<In> built_;  // the inner chain's inputs of the current step, which it may lend
    Maybe<Out> last_{};
};

}  // namespace torvex
