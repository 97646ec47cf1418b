// An operator over the values of another, as one operator: what it gives and saves is what the two would as
// chains, one over the other.
#pragma once

#include "runtime/operator.h"

namespace torvex {

template <class Out, class Mid, class In>
class Piped final : public Operator<Out, In> {
public:
    Piped(OperatorOf<Mid(In)> first, OperatorOf<Out(Mid)> then)
        : first_(std::move(first)), then_(std::move(then)) {}

    Maybe<Out> push(Maybe<In> input) override { return then_->push(first_->push(input)); }
    void push_slice(std::size_t count, Slice<In> inputs, RoomOf<Out> outputs) override {
        SliceRoom<Mid> room;
        const RoomOf<Mid> between = room;
        first_->push_slice(count, inputs, between);
        then_->push_slice(count, {between, count}, outputs);
    }
    Maybe<Out> value() const override { return then_->value(); }
    Readiness readiness(Readiness source) const override { return then_->readiness(first_->readiness(source)); }
    void reset() override {
        first_->reset();
        then_->reset();
    }

    Json save(SourceStates sources) const override {
        const Json state = first_->save(sources);
        return then_->save({&state, 1});
    }
    Status load(const Json& saved, const LoadSource& load_source) override {
        return then_->load(saved,
                           [&](std::size_t, const Json& state) { return first_->load(state, load_source); });
    }

    std::unique_ptr<Operator<Out, In>> clone() const override {
        return std::make_unique<Piped>(first_->clone(), then_->clone());
    }
    LineNames lines() const override { return then_->lines(); }
    bool reads_time() const override { return first_->reads_time(); }
    std::uint8_t reads_more() const override { return first_->reads_more(); }
    bool reads_volume() const override { return first_->reads_volume() || then_->reads_volume(); }
    bool ignores_tiny() const override { return first_->ignores_tiny() || then_->ignores_tiny(); }
    std::uint64_t built_of() const override { return std::max(first_->built_of(), then_->built_of()); }
    Range range() const override { return then_->range(); }

private:
    OperatorOf<Mid(In)> first_;
    OperatorOf<Out(Mid)> then_;
};

template <class Out, class Mid, class In>
std::unique_ptr<Operator<Out, In>> piped(std::unique_ptr<Operator<Mid, In>> first,
                                         std::unique_ptr<Operator<Out, Mid>> then) {
    return std::make_unique<Piped<Out, Mid, In>>(std::move(first), std::move(then));
}

}  // namespace torvex
