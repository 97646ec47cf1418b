// An indicator is a streaming computation: it is fed one input a bar and gives a value or nothing.
//
// DynIndicator is the interface of every node, and Chain owns one and copies like a value. Inputs are Candle,
// Atom, double or Snapshot; outputs are double, bool, Lines, Atom, Candle, SharedText or Timestamp.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <limits>

#include "base/json.h"
#include "runtime/slices.h"
#include "runtime/wait.h"

namespace torvex {

// What a chain can read of an atom beside its prices.
inline constexpr std::uint8_t kReadsTime = 1, kReadsColumns = 2;

// What the values of a chain of reals lie between.
struct Range {
    double lowest = -std::numeric_limits<double>::infinity(), highest = std::numeric_limits<double>::infinity();

    bool meets(const Range& other) const { return lowest <= other.highest && other.lowest <= highest; }
};

// What a node must know of the chain below it.
struct Shape {
    std::uint32_t depth = 1;
    std::uint32_t nodes = 1;
    bool by_row = false;            // every node must see a bar before any sees the next
    bool lags = false;              // value() may be older than what the last update gave
    bool reads_volume = false;      // of bars
    bool ignores_tiny = false;      // prices, and takes them for constant
    bool compares_in_vain = false;  // what lies apart on every bar
    bool reads_input = true;        // false for constants, pulses and the calendar, which need no series
    std::uint8_t reads_more = 0;    // than prices: kReadsTime, kReadsColumns or both
    std::uint64_t built_of = 0;     // the most bars that it counts off to build one
    SeriesSet series{};             // that it reads out of snapshots
    Range range{};
    const char* in_percent = nullptr;  // the name of a number that is, and should be a fraction
    double bars_per_year = 0.0;        // that it reckons with; 0 where it knows no year

    // The shape of a node over these. Refuses to grow a chain that could no longer be walked, or held in
    // memory.
    static Shape over(std::span<const Shape> sources);
    static Shape over(std::initializer_list<Shape> sources) { return over(std::span(sources)); }
    // That of a node which passes on what another gives.
    static Shape around(const Shape& inner);
};

// The value that a node gave last, for nodes whose state would do without: a run that is told to trade between two
// bars asks for it before the next update. Older states have none.
template <class Out>
inline constexpr bool is_reading = std::is_same_v<Out, double> || std::is_same_v<Out, bool>;
template <class Value>
void save_reading(const Value& value, Json::Object& state) {
    if (value) state.emplace("reading", value.save());
}
template <class Value>
void load_reading(const Json& saved, Value& value) {
    if (!value.load(saved["reading"])) value = {};
}

class RunCells;

template <class In, class Out>
class DynIndicator {
public:
    explicit DynIndicator(Shape shape = {}) : shape_(std::move(shape)) {}
    virtual ~DynIndicator() = default;

    virtual Maybe<Out> update(const In& input) = 0;

    // Up to kSlice updates in one call: the same bits as one by one. The outputs lie in the room, which is for as
    // many, or where they lay already: they may be read until the inputs go away, the room is used or the node
    // takes another step.
    virtual Slice<Out> update_slice(Inputs<In> inputs, RoomOf<Out> room) {
        for (std::size_t i = 0; i < inputs.size(); ++i) room[i] = update(inputs[i]);
        return {room, inputs.size()};
    }

    // The current value, without a step. An atom may be read as long as the step that gave it allows.
    virtual Maybe<Out> value() const = 0;
    virtual Readiness readiness() const = 0;

    // Adds what the chain waits for, and gives the series by whose bars it goes.
    virtual SeriesSet add_waits(Waits& waits) const {
        waits.push_back({shape_.series, readiness(), waits.size()});
        return shape_.series;
    }

    // Back to the state in which it was built.
    virtual void reset() = 0;

    // A node without state saves null and accepts any state. What was loaded before a refusal stays loaded.
    virtual Json save_state() const { return {}; }
    virtual Status load_state(const Json&) { return {}; }

    virtual std::unique_ptr<DynIndicator> clone() const = 0;

    // Tells a chain of atoms that nothing is read of them but prices: a row without any is no bar then.
    virtual void give_prices() {}

    // Gives a run its own copy of everything that this chain shares with others (runtime/run_cells.h).
    virtual void join_run(RunCells&) {}

    const Shape& shape() const { return shape_; }
    // For who makes a recipe, and knows what it was given.
    Shape& own_shape() { return shape_; }

protected:
    DynIndicator(const DynIndicator&) = default;
    DynIndicator& operator=(const DynIndicator&) = default;

private:
    Shape shape_;
};

// Copying a chain copies its state; lines of one shared indicator go on sharing it. A run that must not meet
// other runs takes its chains through join_run, all with one RunCells.
template <class In, class Out>
class Chain {
public:
    using Input = In;
    using Output = Out;

    template <std::derived_from<DynIndicator<In, Out>> Node>
    Chain(Node node) : node_(std::make_unique<Node>(std::move(node))) {}

    Chain(const Chain& other) : node_(other.node_->clone()) {}
    Chain(Chain&&) noexcept = default;
    Chain& operator=(Chain other) noexcept {
        node_.swap(other.node_);
        return *this;
    }

    DynIndicator<In, Out>* operator->() const { return node_.get(); }
    DynIndicator<In, Out>& operator*() const { return *node_; }

    // As a field of a value that is made of chains.
    Json save() const { return node_->save_state(); }
    Status load(const Json& saved) { return node_->load_state(saved); }
    void clear() { node_->reset(); }
    void join_run(RunCells& cells) { node_->join_run(cells); }

private:
    std::unique_ptr<DynIndicator<In, Out>> node_;
};

// Whether a value has an optional chain is decided when it is built, and not by what was saved of another.
template <class Held>
requires requires { typename Held::Output; }
Status load(const Json& saved, std::optional<Held>& chain, Reading = Reading::state) {
    return chain ? chain->load(saved) : Status();
}
template <class Held>
requires requires { typename Held::Output; }
void clear(std::optional<Held>& chain) {
    if (chain) chain->clear();
}

// Joins every field of a value that shares something with other runs.
template <class T>
void join_run(T& field, RunCells& cells) {
    if constexpr (requires { field.join_run(cells); }) {
        field.join_run(cells);
    } else if constexpr (requires { field->join_run(cells); }) {
        if (field) field->join_run(cells);
    }
}
// Calls action(chain) for each chain among the fields of a value.
template <Described T>
void each_chain(T& value, auto action) {
    const auto visit = [&]<class Field>(Field& field) {
        if constexpr (requires {
                          typename Field::Output;
                          field->shape();
                      }) {
            action(field);
        } else if constexpr (requires {
                                 typename Field::value_type::Output;
                                 (*field)->shape();
                             }) {
            if (field) action(*field);
        }
    };
    constexpr auto fields = T::fields();
    std::apply([&](const auto&... field) { (visit(value.*field.member), ...); }, fields);
}
template <Described T>
void join_fields(T& value, RunCells& cells) {
    (void)each_field<T>([&](const auto& field) -> Status {
        join_run(value.*field.member, cells);
        return {};
    });
}

// Updates over any number of inputs, written as plain reals: NaN stands for no value, 1.0 and 0.0 for booleans.
template <class In, class Out>
void update_slice_flat(DynIndicator<In, Out>& chain, std::span<const In> inputs, double* outputs) {
    Maybe<Out> room[kSlice];
    while (!inputs.empty()) {
        const std::size_t count = std::min(inputs.size(), kSlice);
#pragma GCC unroll 8
        for (const auto& output : chain.update_slice(inputs.first(count), room)) {
            *outputs++ = output ? static_cast<double>(*output) : std::numeric_limits<double>::quiet_NaN();
        }
        inputs = inputs.subspan(count);
    }
}

// A node that is copied by its copy constructor.
template <class Node, class In, class Out>
class Cloned : public DynIndicator<In, Out> {
public:
    using DynIndicator<In, Out>::DynIndicator;
    std::unique_ptr<DynIndicator<In, Out>> clone() const final {
        return std::make_unique<Node>(static_cast<const Node&>(*this));
    }
};

}  // namespace torvex
