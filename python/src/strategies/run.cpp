#include "python/src/strategies/run.h"

#include "python/src/report/report_classes.h"

namespace torvex::python {

const std::string what_a_run_leaves =
    "\n\nWhat the wallet holds already is left alone, and the run trades with the rest of its equity. What the\n"
    "strategy holds at the end stays open, so another run wants a new wallet, or its `reset()`. An entry, an exit\n"
    "or a stop of the strategy removes the stop and the take-profit that you have set on its symbol, and an order that has\n"
    "met no bar yet.";

void expect_wallet(PyObject* wallet) {
    if (is_instance<PaperWallet>(wallet)) return;
    raise(PyExc_TypeError, "wallet must be a PaperWallet, an OkxWallet, a CoinbaseWallet, or a KrakenWallet");
}

Ref run(PyObject* wallet, BarSource& bars, const BuildStrategy& build) {
    const RunAccount account(wallet);
    // The clone shares no lines, position or book with the builder, nor with another run of it.
    const std::unique_ptr<Strategy> strategy = build((*account).equity())->clone();
    return new_object(
        interruptibly(bars, [&](BarSource& watched) { return drive(*strategy, watched, *account); }));
}

}  // namespace torvex::python
