#include "python/src/strategies/rooting.h"

#include "runtime/leaves/pick.h"
#include "runtime/run_cells.h"

namespace torvex::python {
namespace {

// A chain over the bars of one series.
template <class Out>
class Lifted final : public Cloned<Lifted<Out>, Snapshot, Out> {
public:
    Lifted(Chain<Atom, Out> chain, OwnSymbol own)
        : Cloned<Lifted, Snapshot, Out>(Shape::over({chain->shape()})),
          chain_(std::move(chain)),
          own_(std::move(own)) {}

    Maybe<Out> update(const Snapshot& bar) override {
        if (!this->shape().reads_input) return last_ = chain_->update(Atom{Candle{}, {}, {}});
        const Atom* atom = only_.update(bar);
        return last_ = atom && is_own(bar, atom) ? chain_->update(*atom) : Maybe<Out>();
    }
    Maybe<Out> value() const override { return last_; }
    Readiness readiness() const override { return chain_->readiness(); }
    void reset() override {
        chain_->reset();
        last_ = {};
    }
    void join_run(RunCells& cells) override { chain_->join_run(cells); }

private:
    bool is_own(const Snapshot& bar, const Atom* atom) const {
        if (!own_) return true;
        const auto entry =
            std::ranges::find(bar.entries(), atom, [](const auto& entry) { return &entry.atom; });
        return !entry->symbol || *entry->symbol == *own_;
    }

    Chain<Atom, Out> chain_;
    OwnSymbol own_;
    Pick only_;
    Maybe<Out> last_{};
};

template <class Out, class... Constant>
Chain<Snapshot, Out> over_snapshots(const Carrier<Out, Constant...>& handle, const OwnSymbol& own,
                                    std::string_view refusal) {
    const Root root = root_of(handle);
    if (root == Root::identity) raise(PyExc_ValueError, refusal);
    const bool is_over_bars = root == Root::candle || root == Root::atom;
    Chain<Snapshot, Out> chain =
        is_over_bars ? Chain<Snapshot, Out>(Lifted<Out>(under<Atom>(handle), own)) : under<Snapshot>(handle);
    RunCells lines(RunCells::Taken::lines);
    chain->join_run(lines);
    return chain;
}

}  // namespace

Signal rooted(const AnySignal& signal, const OwnSymbol& own) {
    return over_snapshots(
        signal, own, "a strategy signal must be candle- or snapshot-rooted, not a bare value (Real) signal");
}
Source rooted(const AnySource& source, const OwnSymbol& own) {
    return over_snapshots(
        source, own,
        "a sizing source must be candle- or snapshot-rooted (or a constant), not a bare value "
        "(Real) source");
}

}  // namespace torvex::python
