// The leaves that take one atom out of a snapshot. On a bar that lacks the wanted series they give nothing.
#pragma once

#include "runtime/chain.h"
#include "snapshot/snapshot.h"

namespace torvex {

// The atom that a selector names. An empty selector takes the only atom with a candle, and stops the run on a
// bar with several.
class Pick final : public Cloned<Pick, Snapshot, Atom> {
public:
    Pick() : Pick(Selector{}, false) {}

    static Pick matching(Selector selector) { return Pick(std::move(selector), false); }

    // Where nothing matches it takes the only atom with a candle, unless that one has another symbol than the
    // selector.
    static Pick matching_or_sole(Selector selector) { return Pick(std::move(selector), true); }

    const Atom* update(const Snapshot& snapshot) override;
    Slice<Atom> update_slice(std::span<const Snapshot> snapshots, const Atom** room) override;
    const Atom* value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = nullptr; }

private:
    Pick(Selector selector, bool sole_fallback);

    Selector selector_;
    bool sole_fallback_;
    const Atom* last_ = nullptr;
};

// The first atom, whichever it is: for what all entries of a bar share, such as its time.
class PickAny final : public Cloned<PickAny, Snapshot, Atom> {
public:
    const Atom* update(const Snapshot& snapshot) override {
        return last_ = snapshot.size() ? &snapshot.entries().front().atom : nullptr;
    }
    const Atom* value() const override { return last_; }
    Readiness readiness() const override { return {1, 0}; }
    void reset() override { last_ = nullptr; }

private:
    const Atom* last_ = nullptr;
};

}  // namespace torvex
