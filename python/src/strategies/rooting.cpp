#include "python/src/strategies/rooting.h"

#include "runtime/leaves/pick.h"
#include "runtime/run_cells.h"
#include "runtime/wrapped.h"

namespace torvex::python {
namespace {

// A chain over the bars of one series, as atoms or as candles.
template <class In, class Out>
class Lifted final : public Cloned<Lifted<In, Out>, Snapshot, Out> {
public:
    Lifted(Chain<In, Out> chain, OwnSymbol own)
        : Cloned<Lifted, Snapshot, Out>(shape_over(chain->shape(), own)),
          chain_(std::move(chain)),
          own_(std::move(own)) {}

    Maybe<Out> update(const Snapshot& bar) override {
        if (!this->shape().reads_input) {
            const Atom* timed = bar.timed_atom();
            return last_ = step(Atom{Candle{}, {}, timed ? timed->time : std::nullopt});
        }
        const Snapshot::Entry* sole = sole_entry_or_stop(bar);
        return last_ = is_own(sole) ? step(sole->atom) : Maybe<Out>(no_bar);
    }
    Slice<Out> update_slice(std::span<const Snapshot> bars, Maybe<Out>* room) override {
        if constexpr (std::is_same_v<In, Candle>) {
            std::array<Candle, kSlice> candles;
            if (read(bars, candles.data())) {
                const Slice<Out> values = chain_->update_slice(Bars({candles.data(), bars.size()}), room);
                if (values.data() != room) std::ranges::copy(values, room);
                last_ = values.back();
                return {room, bars.size()};
            }
        }
        return DynIndicator<Snapshot, Out>::update_slice(bars, room);
    }
    Maybe<Out> value() const override { return last_; }
    Readiness readiness() const override { return chain_->readiness(); }
    void reset() override {
        chain_->reset();
        last_ = {};
    }
    void join_run(RunCells& cells) override { chain_->join_run(cells); }

    Json save_state() const override { return save_wrapped(chain_, last_); }
    Status load_state(const Json& saved) override { return load_wrapped(saved, chain_, last_); }

private:
    static Shape shape_over(const Shape& bars, const OwnSymbol& own) {
        Shape shape = Shape::over({bars});
        if (shape.reads_input) shape.series = PickedSeries{{own, {}}, true, true};
        return shape;
    }
    bool is_own(const Snapshot::Entry* sole) const {
        return sole && (!own_ || !sole->symbol || *sole->symbol == *own_);
    }
    // Whether each of the bars has a candle for the chain.
    bool read(std::span<const Snapshot> bars, Candle* candles) const {
        if (!this->shape().reads_input) return false;
        for (const Snapshot& bar : bars) {
            const auto sole = bar.sole_entry();
            if (!sole || !is_own(*sole)) return false;
            *candles++ = *(*sole)->atom.candle;
        }
        return !bars.empty();
    }
    Maybe<Out> step(const Atom& atom) {
        if constexpr (std::is_same_v<In, Atom>) {
            return chain_->update(atom);
        } else {
            return atom.candle ? chain_->update(*atom.candle) : Maybe<Out>();
        }
    }

    Chain<In, Out> chain_;
    OwnSymbol own_;
    Maybe<Out> last_{};
};

template <class Out, class... Constant>
Chain<Snapshot, Out> over_snapshots(const Carrier<Out, Constant...>& handle, const OwnSymbol& own,
                                    std::string_view refusal) {
    const Root root = root_of(handle);
    if (root == Root::identity) raise(PyExc_ValueError, refusal);
    Chain<Snapshot, Out> chain = root == Root::candle ? Lifted(under<Candle>(handle), own)
                                 : root == Root::atom ? Lifted(under<Atom>(handle), own)
                                                      : under<Snapshot>(handle);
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
