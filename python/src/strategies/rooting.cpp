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
    Maybe<Out> value() const override { return last_; }
    Readiness readiness() const override { return chain_->readiness(); }
    void reset() override {
        chain_->reset();
        last_ = {};
    }
    void join_run(RunCells& cells) override { chain_->join_run(cells); }

    Json save_state() const override { return save_wrapped(chain_, last_); }
    Status load_state(const Json& saved) override { return load_wrapped(saved, chain_, last_); }

    const Chain<In, Out>& chain() const { return chain_; }

private:
    static Shape shape_over(const Shape& bars, const OwnSymbol& own) {
        Shape shape = Shape::over({bars});
        if (shape.reads_input) shape.series = PickedSeries{{own, {}}, true, true};
        return shape;
    }
    bool is_own(const Snapshot::Entry* sole) const {
        return sole && (!own_ || !sole->symbol || *sole->symbol == *own_);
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

// A chain over the rows of a frame, one for each bar of the run.
template <class Out>
class OverRows final : public Cloned<OverRows<Out>, Snapshot, Out> {
public:
    OverRows(Shape shape, Chain<Candle, Out> chain, CandleColumns& rows)
        : Cloned<OverRows, Snapshot, Out>(std::move(shape)), chain_(std::move(chain)), rows_(&rows) {}

    Maybe<Out> update(const Snapshot&) override {
        const std::size_t place = row_ % kSlice;
        if (place == 0) {
            const std::size_t count = std::min(kSlice, rows_->size() - row_);
            const Slice<Out> values = chain_->update_slice(rows_->slice(row_, count), values_);
            if (values.data() != values_) std::ranges::copy(values, values_);
        }
        ++row_;
        return last_ = values_[place];
    }
    Maybe<Out> value() const override { return last_; }
    Readiness readiness() const override { return chain_->readiness(); }
    void reset() override {
        chain_->reset();
        row_ = 0;
        last_ = {};
    }
    void join_run(RunCells& cells) override { chain_->join_run(cells); }

private:
    Chain<Candle, Out> chain_;
    CandleColumns* rows_;
    std::size_t row_ = 0;
    Maybe<Out> values_[kSlice];  // of the slice that row_ lies in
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

template <class Out>
void put_over_rows(Chain<Snapshot, Out>& rule, CandleColumns& rows) {
    if (const auto* lifted = dynamic_cast<const Lifted<Candle, Out>*>(&*rule)) {
        rule = OverRows<Out>(lifted->shape(), lifted->chain(), rows);
    }
}

}  // namespace

void over_rows(Signal& rule, CandleColumns& rows) { put_over_rows(rule, rows); }
void over_rows(Source& rule, CandleColumns& rows) { put_over_rows(rule, rows); }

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
