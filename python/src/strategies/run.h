// Runs a strategy from Python: the one road of all builders and documents.
#pragma once

#include <functional>

#include "evaluation/outcome_doubts.h"
#include "evaluation/run_document.h"
#include "python/src/feed/input.h"
#include "python/src/toolkit/interrupt.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {

// Makes a strategy for an account that opens with this equity.
using BuildStrategy = std::function<std::unique_ptr<Strategy>(double equity)>;

// Drives the strategy over the bars on a Python wallet, and gives the RunReport. The bars are read first:
// whatever is wrong with them is told before anything else. The market says what they carry.
//
// What the account holds already counts for nothing in the run, and is left alone. The wallet belongs to the
// run until the call ends, in whichever way. The closes are those of a frame, whose market is one bar.
RefTo<"RunReport"> run(PyObject* wallet, BarSource& bars, const Market& market, const BuildStrategy& build,
                       const Closes* of_frame = nullptr);

// What the documentation of every `run` ends with.
extern const std::string what_a_run_leaves;

// Any Python wallet, for one call alone.
class LentWallet {
public:
    explicit LentWallet(PyObject* wallet);
    Wallet& operator*() const { return *account_; }

    PaperWallet* paper() const;  // null for a real account

    // Before a run trades over so many bars. On a real account it must not begin once the program was told to end, nor
    // over bars that are not the newest: it would follow every old signal today.
    void check_trading(std::size_t bars, const Snapshot* last = nullptr,
                       std::optional<std::int64_t> before = {}) const;

    // Reads a real account, so that what is wrong with its keys or its line is told before a run begins.
    void read() const;

private:
    AllAccounts::Lent use_;
    Wallet* account_ = nullptr;
};

// A Python wallet for the time of a run over so many bars.
class RunAccount {
public:
    RunAccount(PyObject* wallet, const Market& market, std::size_t bars, const Snapshot* last = nullptr);
    ~RunAccount() { (*wallet_).end_run(); }
    Wallet& operator*() const { return *wallet_; }
    const LentWallet& wallet() const { return wallet_; }

    // Gives the report of drive(options). Its caller is warned of what he may not have meant. A run that begins with next
    // to nothing is told why: by a warning, too, or in a note of its refusal where nothing at all is left for it.
    RunReport explaining(const Market& market,
                         const std::function<RunReport(const DriveOptions& options)>& drive,
                         const Closes* of_frame = nullptr) const;

private:
    void warn_of_rest(const Market& market, const Closes* of_frame) const;

    LentWallet wallet_;
    std::vector<Units>
        positions_;     // of the account when the run began, also where it has no price for them yet
    std::string held_;  // what keeps nearly all of the account from the run, if anything does
};

// Gives what work(bars) returns. The interpreter lock is released meanwhile, and a signal ends the bars early.
template <class Work>
auto interruptibly(BarSource& bars, Work work) {
    SweepInterrupt interrupt;
    InterruptibleBars watched(bars, interrupt);
    auto result = [&] {
        const LockReleased released;
        return work(watched);
    }();
    interrupt.raise_if_interrupted();
    return result;
}

// The method `run` of a builder whose strategy takes snapshots.
template <class Builder>
RefTo<"RunReport"> run_over_snapshots(const Builder& builder, Arguments& arguments) {
    PyObject* wallet = arguments.take_object();
    const std::vector<Snapshot> snapshots = snapshots_from_sequence(arguments.take_object());
    const Market market(snapshots);
    if (!snapshots.empty()) value_or_raise(check_symbols("strategy", builder.trades(), market));
    SnapshotSource bars(snapshots);
    return run(wallet, bars, market, [&](double equity) { return builder.build(equity); });
}
template <class Builder>
Callable run_method() {
    return method<"run", "wallet, snapshots", run_over_snapshots<Builder>>(
        "Trade over bars of several symbols, and return the `RunReport`.\n\n"
        "`snapshots` is any iterable of `Snapshot` objects, or of dicts from symbols to candles or atoms. Leave a symbol\n"
        "out of the bars on which it has no price. `help(Snapshot)` makes such bars of a frame." +
        what_a_run_leaves);
}

}  // namespace torvex::python
