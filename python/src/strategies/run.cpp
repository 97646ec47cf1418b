#include "python/src/strategies/run.h"

#include "python/src/report/report_classes.h"
#include "python/src/toolkit/interrupt.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

// A Python wallet for the time of a run.
class RunAccount {
public:
    explicit RunAccount(PyObject* wallet) : wallet_(wallet) { (*wallet_).begin_run({}); }
    ~RunAccount() { (*wallet_).end_run(); }
    PaperWallet& operator*() const { return *wallet_; }

private:
    Exclusive<PaperWallet> wallet_;
};

}  // namespace

const std::string what_a_run_leaves =
    "\n\nWhat the wallet holds already is left alone, and the run trades with the rest of its equity. What the\n"
    "strategy holds at the end stays open, so another run wants a new wallet, or its `reset()`. An entry, an exit\n"
    "or a stop of the strategy removes the stop and the take-profit that you have set on its symbol, and an order that has\n"
    "met no bar yet.";

Ref run(PyObject* wallet, BarSource& bars, const BuildStrategy& build) {
    if (!is_instance<PaperWallet>(wallet)) {
        raise(PyExc_TypeError,
              "wallet must be a PaperWallet, an OkxWallet, a CoinbaseWallet, or a KrakenWallet");
    }
    const RunAccount account(wallet);
    // The clone shares no lines, position or book with the builder, nor with another run of it.
    const std::unique_ptr<Strategy> strategy = build((*account).equity())->clone();

    SweepInterrupt interrupt;
    InterruptibleBars watched(bars, interrupt);
    RunReport report = [&] {
        const LockReleased released;
        return drive(*strategy, watched, *account);
    }();
    interrupt.raise_if_interrupted();
    return new_object(std::move(report));
}

}  // namespace torvex::python
