// A state that a strategy changes and that its chains read: the position of a symbol, the book. Copies are the
// same state, until a run takes its own (runtime/run_cells.h).
#pragma once

#include <functional>

#include "base/records.h"
#include "runtime/chain.h"
#include "runtime/run_cells.h"
#include "snapshot/snapshot.h"

namespace torvex {

template <class State>
class Joint {
public:
    explicit Joint(State state = State()) : cell_(std::make_shared<Cell>(Cell{std::move(state)})) {}

    State& operator*() const { return cell_->state; }
    State* operator->() const { return &cell_->state; }

    void join_run(RunCells& cells) { cell_ = cells.own(cell_); }
    void keep_only_what_is_read() {
        if (cell_.use_count() == 1) cell_->state.is_read = false;
    }

    // As a part of the strategy.
    void clear() { cell_->state.clear(); }
    Json save() const { return torvex::save(cell_->state); }
    Status load(const Json& saved) {
        Status status = torvex::load(saved, cell_->state);
        return status ? std::move(status) : within(std::string(State::place), std::move(status));
    }

private:
    struct Cell {
        static constexpr bool holds_lines = false;
        std::shared_ptr<Cell> for_run(RunCells&) const { return std::make_shared<Cell>(*this); }

        State state;
    };
    std::shared_ptr<Cell> cell_;
};

// A chain that reads a figure of a joint state, whatever the bar.
template <class State>
class Figure final : public Cloned<Figure<State>, Snapshot, double> {
public:
    using Read = std::function<MaybeReal(const State& state)>;

    Figure(Joint<State> state, Read read)
        : Cloned<Figure, Snapshot, double>(Shape{.by_row = true, .reads_input = false}),
          state_(std::move(state)),
          read_(std::move(read)) {}

    MaybeReal update(const Snapshot&) override { return value(); }
    MaybeReal value() const override { return read_(*state_); }
    Readiness readiness() const override { return {}; }
    void reset() override {}  // the state is the strategy's
    void join_run(RunCells& cells) override { state_.join_run(cells); }

private:
    Joint<State> state_;
    Read read_;
};

}  // namespace torvex
