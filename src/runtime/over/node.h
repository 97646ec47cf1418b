// The node of an operator over its sources, and the operators that it is compiled for.
#pragma once

#include "runtime/over.h"

namespace torvex {

template <class In, class Out, class... Ins>
class OverNode final : public Cloned<OverNode<In, Out, Ins...>, In, Out> {
public:
    OverNode(std::unique_ptr<Operator<Out, Ins...>> op, Chain<In, Ins>... sources)
        : Cloned<OverNode, In, Out>(shape_of(*op, {sources->shape()...})),
          op_(std::move(op)),
          sources_(std::move(sources)...) {
        if (reads_prices(*op_)) each_source([](auto&... source) { (source->give_prices(), ...); });
    }
    OverNode(const OverNode& other)
        : Cloned<OverNode, In, Out>(other), op_(other.op_->clone()), sources_(other.sources_) {}
    OverNode(OverNode&&) noexcept = default;

    Maybe<Out> update(const In& input) override {
        return each_source([&](auto&... source) {
            const std::tuple values{source->update(input)...};  // in braces, so from left to right
            return std::apply([&](auto... value) { return op_->push(value...); }, values);
        });
    }

    Slice<Out> update_slice(Inputs<In> inputs, RoomOf<Out> room) override {
        if (this->shape().by_row) return DynIndicator<In, Out>::update_slice(inputs, room);
        if constexpr (std::is_same_v<double(double), Out(Ins...)>) {
            op_->push_slice(inputs.size(), std::get<0>(sources_)->update_slice(inputs, room), room);
        } else {
            each_source([&](auto&... source) {
                std::tuple<SliceRoom<Ins>...> rooms;
                std::apply(
                    [&](auto&... room_of) {
                        const std::tuple<Slice<Ins>...> values{source->update_slice(inputs, room_of)...};
                        std::apply([&](auto... value) { op_->push_slice(inputs.size(), value..., room); },
                                   values);
                    },
                    rooms);
            });
        }
        return {room, inputs.size()};
    }

    Maybe<Out> value() const override { return op_->value(); }
    Readiness readiness() const override { return op_->readiness(source_readiness()); }
    SeriesSet add_waits(Waits& waits) const override {
        const bool is_plain = !this->shape().series.has_several() && !op_->fills_gaps();
        const bool has_no_wait = readiness().stable_bars() == 0;
        if (is_plain || has_no_wait) return DynIndicator<In, Out>::add_waits(waits);
        const std::size_t first = waits.size();
        SeriesSet series;
        each_source([&](const auto&... source) { ((series |= source->add_waits(waits)), ...); });
        if (op_->fills_gaps()) series = {};
        waits.push_back({series, op_->readiness(source_readiness()).after(source_readiness()), first});
        return series;
    }
    void reset() override {
        each_source([](auto&... source) { (source->reset(), ...); });
        op_->reset();
    }
    void join_run(RunCells& cells) override {
        each_source([&](auto&... source) { (source->join_run(cells), ...); });
    }

    Json save_state() const override {
        return each_source([&](const auto&... source) {
            const std::array<Json, sizeof...(Ins)> states{source->save_state()...};
            return op_->save(states);
        });
    }
    Status load_state(const Json& saved) override {
        return op_->load(saved, [&](std::size_t wanted, const Json& state) {
            Status status;
            std::size_t position = 0;
            each_source([&](auto&... source) {
                ((position++ == wanted ? void(status = source->load_state(state)) : void()), ...);
            });
            return status;
        });
    }

private:
    Readiness source_readiness() const {
        return each_source([](const auto&... source) { return Readiness::together({source->readiness()...}); });
    }
    static bool reads_prices(const Operator<Out, Ins...>& op) {
        return std::is_same_v<std::tuple<Ins...>, std::tuple<Atom>> && !op.reads_more();
    }
    // Two numbers are a switch, and 0 turns a filter off.
    static bool lie_apart(const Range& left, const Range& right) {
        const auto is_number = [](const Range& range) { return range.lowest == range.highest; };
        const auto is_zero = [](const Range& range) { return range.lowest == 0.0 && range.highest == 0.0; };
        const bool is_meant = (is_number(left) && is_number(right)) || is_zero(left) || is_zero(right);
        return !is_meant && !left.meets(right);
    }
    static Shape shape_of(const Operator<Out, Ins...>& op, std::initializer_list<Shape> sources) {
        Shape shape = Shape::over(sources);
        shape.reads_more |= op.reads_more();
        shape.reads_volume |= op.reads_volume();
        shape.ignores_tiny |= op.ignores_tiny();
        shape.built_of = std::max(shape.built_of, op.built_of());
        if (reads_prices(op)) shape.series = shape.series.of_prices();
        shape.lags = op.lags();
        shape.range = op.range();
        if constexpr (std::is_same_v<bool(double, double), Out(Ins...)>) {
            shape.compares_in_vain |= lie_apart(sources.begin()[0].range, sources.begin()[1].range);
        }
        // The time belongs to the bar, whatever series it carries.
        if (std::is_same_v<In, Atom> && op.reads_time()) shape.reads_input = false;
        return shape;
    }

    decltype(auto) each_source(auto action) { return std::apply(action, sources_); }
    decltype(auto) each_source(auto action) const { return std::apply(action, sources_); }

    std::unique_ptr<Operator<Out, Ins...>> op_;
    std::tuple<Chain<In, Ins>...> sources_;
};

template <class In, class Out, class... Ins>
Chain<In, Out> Over<In, Out(Ins...)>::chain(std::unique_ptr<Operator<Out, Ins...>> op,
                                            Chain<In, Ins>... sources) {
    return OverNode<In, Out, Ins...>(std::move(op), std::move(sources)...);
}

// An explicit instantiation of one of these has the compiler write out every chain whose address it holds.
template <class In>
struct OfReals {
    static constexpr std::tuple compiled{
        &Over<In, double(double)>::chain,
        &Over<In, double(double, double)>::chain,
        &Over<In, bool(double)>::chain,
        &Over<In, bool(double, double)>::chain,
        &Over<In, Lines(double)>::chain,
        &Over<In, Lines(double, double)>::chain,
        &Over<In, double(Lines)>::chain,
        &Over<In, bool()>::chain,
        &Over<In, bool(bool)>::chain,
        &Over<In, bool(bool, bool)>::chain,
        &Over<In, double(bool)>::chain,
        &Over<In, double(bool, double, double)>::chain,
        &Over<In, bool(SharedText, SharedText)>::chain,
    };
};
template <class In>
struct OfBars {
    static constexpr std::tuple compiled{
        &Over<In, double(Candle)>::chain,
        &Over<In, Lines(Candle)>::chain,
        &Over<In, Candle(Candle)>::chain,
    };
};
template <class In>
struct OfAtoms {
    static constexpr std::tuple compiled{
        &Over<In, Candle(Atom)>::chain,     &Over<In, double(Atom)>::chain,    &Over<In, bool(Atom)>::chain,
        &Over<In, SharedText(Atom)>::chain, &Over<In, Timestamp(Atom)>::chain,
    };
};

}  // namespace torvex
