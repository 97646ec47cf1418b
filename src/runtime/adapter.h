// Any typed chain behind one interface, for callers that learn at run time what it takes and gives.
#pragma once

#include "runtime/any_chain.h"

namespace torvex {

class Adapter {
public:
    template <class In, class Out>
    explicit Adapter(Chain<In, Out> chain) : chain_(std::move(chain)) {}
    explicit Adapter(AnyChain chain);

    PayloadType input_type() const;
    PayloadType output_type() const;

    // A candle also serves where an atom is taken, and either where a snapshot is. Any other input than
    // input_type() is an InvariantFailure.
    std::optional<PayloadValue> update(PayloadValue input);
    std::optional<PayloadValue> value() const;

    Readiness readiness() const;
    void reset();
    void join_run(RunCells& cells);
    Json save_state() const;
    Status load_state(const Json& saved);

private:
    std::variant<Chain<Snapshot, double>, Chain<Snapshot, bool>, Chain<Snapshot, Atom>, Chain<Snapshot, Candle>,
                 Chain<Snapshot, SharedText>, Chain<Snapshot, Timestamp>, Chain<Atom, double>,
                 Chain<Atom, bool>, Chain<Atom, SharedText>, Chain<double, double>, Chain<double, bool>>
        chain_;
    PayloadValue input_;  // the latest, which the chain's value may be lent from
};

}  // namespace torvex
