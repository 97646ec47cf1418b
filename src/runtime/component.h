// One line of a multi-output indicator as a chain of its own: private, or shared with the other lines.
#pragma once

#include <mutex>

#include "runtime/operator.h"
#include "runtime/run_cells.h"

namespace torvex {

// The line of a multi that this chain alone advances.
struct Component {
    using Step = double(Lines);
    std::size_t line;

    double push(const Lines& lines) const { return lines[line]; }
    void push_all(const Slice<Lines>& lines, MaybeReal* outputs) const {
        std::ranges::copy(lines.line(line), outputs);
    }
    static bool is_full() { return true; }
    Readiness readiness(Readiness multi) const { return multi; }
};

// A multi that several lines read. It advances once a bar, with the first line that is updated: a line knows
// that it is the first when the cell has not advanced since that line last looked. Every line must therefore be
// updated on every bar. The lock keeps the multi whole when lines are driven from different threads.
template <class In>
struct SharedCell {
    static constexpr bool holds_lines = true;

    explicit SharedCell(Chain<In, Lines> fresh) : multi(std::move(fresh)) {}

    std::shared_ptr<SharedCell> for_run(RunCells& cells) {
        const std::lock_guard guard(lock);
        auto own = std::make_shared<SharedCell>(multi);
        own->multi->join_run(cells);
        return own;
    }

    std::mutex lock;
    Chain<In, Lines> multi;
    Maybe<Lines> latest;
    std::uint64_t generation = 0;
};

template <class In>
class SharedComponent final : public Cloned<SharedComponent<In>, In, double> {
public:
    SharedComponent(std::shared_ptr<SharedCell<In>> cell, std::size_t line)
        : Cloned<SharedComponent, In, double>(by_row(Shape::over({cell->multi->shape()}))),
          cell_(std::move(cell)),
          line_(line) {
        const std::lock_guard guard(cell_->lock);
        seen_ = cell_->generation;
    }

    MaybeReal update(const In& input) override {
        const std::lock_guard guard(cell_->lock);
        if (seen_ == cell_->generation) {
            cell_->latest = cell_->multi->update(input);
            ++cell_->generation;
        }
        seen_ = cell_->generation;
        last_ = cell_->latest ? MaybeReal((*cell_->latest)[line_]) : nothing_like<double>(cell_->latest);
        return last_;
    }
    MaybeReal value() const override { return last_; }
    Readiness readiness() const override { return cell_->multi->readiness().then(0); }
    SeriesSet add_waits(Waits& waits) const override { return cell_->multi->add_waits(waits); }

    // Resets the multi for every line.
    void reset() override {
        const std::lock_guard guard(cell_->lock);
        cell_->multi->reset();
        cell_->latest = {};
        seen_ = cell_->generation;
        last_ = {};
    }
    // Lines that were fed unevenly before the run start it in step.
    void join_run(RunCells& cells) override {
        cell_ = cells.own(cell_);
        seen_ = cell_->generation;
    }

    // Every line saves the multi, and the last one to load it brings the same state as the first.
    Json save_state() const override {
        const std::lock_guard guard(cell_->lock);
        return Json::Object{{"source", cell_->multi->save_state()}, {"value", last_.save()}};
    }
    Status load_state(const Json& saved) override {
        if (saved.is_null()) return {};  // states written before the lines saved their multi
        if (Status status = expect_state_object(saved); !status) return status;
        const std::lock_guard guard(cell_->lock);
        if (Status status = cell_->multi->load_state(saved["source"]); !status) {
            return within_child("source", std::move(status));
        }
        std::optional<double> value;
        if (Status status = load(saved["value"], value); !status)
            return within_field("value", std::move(status));
        last_ = value;
        cell_->latest = {};
        seen_ = cell_->generation;
        return {};
    }

private:
    static Shape by_row(Shape shape) {
        shape.by_row = true;
        return shape;
    }

    std::shared_ptr<SharedCell<In>> cell_;
    std::size_t line_;
    std::uint64_t seen_;
    MaybeReal last_;
};

}  // namespace torvex
