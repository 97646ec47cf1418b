// The leaves that take one atom out of a snapshot. On a bar that lacks the wanted series they give nothing.
#pragma once

#include "runtime/chain.h"

namespace torvex {

// The only entry with a candle, or null. Several stop the run.
const Snapshot::Entry* sole_entry_or_stop(const Snapshot& snapshot);

// The atom of one series. An empty selector stops the run on a bar with several.
class Pick final : public Cloned<Pick, Snapshot, Atom> {
public:
    Pick() : Pick(PickedSeries{}) {}

    static Pick matching(Selector selector) { return Pick({std::move(selector), false}); }
    static Pick matching_or_sole(Selector selector) { return Pick({std::move(selector), true}); }

    const Atom* update(const Snapshot& snapshot) override;
    Slice<Atom> update_slice(std::span<const Snapshot> snapshots, const Atom** room) override;
    const Atom* value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = nullptr; }
    void give_prices() override { series_.of_prices = true; }

private:
    explicit Pick(PickedSeries series);

    PickedSeries series_;
    const Atom* last_ = nullptr;
};

// The atom with the time of the bar, which all series share.
class PickTimed final : public Cloned<PickTimed, Snapshot, Atom> {
public:
    PickTimed() : Cloned(Shape{.reads_input = false}) {}  // the bars are those of the series that others read

    const Atom* update(const Snapshot& snapshot) override { return last_ = snapshot.timed_atom(); }
    const Atom* value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = nullptr; }

private:
    const Atom* last_ = nullptr;
};

}  // namespace torvex
