#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

constexpr const char* kDoc =
    "Anything `Strategy.run` / `StrategySpec.run` will trade into.\n\n"
    "`PaperWallet`, `OkxWallet`, `CoinbaseWallet` and `KrakenWallet` are registered as virtual subclasses, so "
    "`isinstance(w, torvex.Wallet)` is the way to ask. The class mirrors the engine's `Wallet` interface.\n\n"
    "Common surface: position, price, equity, funds, can_short, quote_ccy, data_sources, leverage, update, set, "
    "set_position, close, set_stop, set_take_profit, set_limit, cancel, cancel_limit, cancel_protective, "
    "poll_fills, snapshot_state, restore_state.\n\n"
    "This is a classification, not a base class to extend: a Python subclass is not one of the concrete wallets, "
    "and `run` will refuse it.";

}  // namespace

Ref wallet_protocol() {
    const Ref members = Ref::owned(PyDict_New());
    checked(PyDict_SetItemString(members.get(), "__module__", to_python("torvex").get()));
    checked(PyDict_SetItemString(members.get(), "__doc__", to_python(kDoc).get()));
    const Ref abstract = attribute(import("abc").get(), "ABCMeta");
    const Ref wallet = call(abstract.get(), to_python("Wallet"), tuple_of(), members);

    const Ref join = attribute(wallet.get(), "register");
    AllAccounts::each([&]<class W>(std::type_identity<W>) {
        call(join.get(), Ref::to(reinterpret_cast<PyObject*>(class_of<W>())));
    });
    return wallet;
}

}  // namespace torvex::python
