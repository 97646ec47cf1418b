// The Python classes of accounts, orders and trading costs, and the ways in which callers may write arguments.
#pragma once

#include <variant>

#include "live/accounts.h"
#include "python/src/toolkit/classes.h"
#include "spec/costs/cost_config.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex::python {

template <>
const ClassRow& class_row<PaperWallet>();
template <>
const ClassRow& class_row<OkxWallet>();
template <>
const ClassRow& class_row<CoinbaseWallet>();
template <>
const ClassRow& class_row<KrakenWallet>();
template <>
const ClassRow& class_row<Fill>();
template <>
const ClassRow& class_row<Size>();
template <>
const ClassRow& class_row<CostConfig>();

// The classes of all accounts, for whoever takes any.
template <class... Accounts>
struct AccountClasses {
    using Lent = std::variant<std::monostate, Exclusive<Accounts>...>;
    static void each(auto visit) { (visit(std::type_identity<Accounts>()), ...); }
};
using AllAccounts = AccountClasses<PaperWallet, OkxWallet, CoinbaseWallet, KrakenWallet>;

Ref rebuild_order(Arguments& arguments);
Ref rebuild_size(Arguments& arguments);

// The abstract class that every account is an instance of.
Ref wallet_protocol();

// --- arguments --------------------------------------------------------------------------------------------

template <>
struct From<Symbol> {
    static Symbol convert(PyObject* object) { return Symbol(text_of(object)); }
};

// A Candle, or a price that is the whole bar.
Candle coerce_bar(PyObject* value);

// The same or an Atom, for each symbol of one time.
using SymbolAtom = std::pair<Symbol, Atom>;
struct GivenBars {
    std::vector<SymbolBar> bars{};
    std::vector<SymbolAtom> atoms{};  // which tell of more than prices

    void add(const Symbol& symbol, PyObject* value);
};
// "buy" or "long", "sell" or "short".
Side parse_side(std::string_view text);
constexpr std::string_view side_name(Side side) { return side == Side::buy ? "buy" : "sell"; }
// "market", "stop", "take_profit", "limit" or "liquidation".
OrderKind parse_kind(std::string_view text);
// The size, unless it is negative.
Size amount_of(const Size& size);

// A Size, or a number of units.
Size coerce_size(PyObject* value);
// A TradingCostsConfig, the dict of one, or None for no costs.
CostConfig coerce_cost_config(PyObject* value);

// --- answers ----------------------------------------------------------------------------------------------

// What a wallet answers to an operation: None where it is accepted, a WalletError where it is refused.
template <class T>
struct To<std::expected<T, WalletError>> {
    static std::string type() { return "None"; }
    static Ref convert(const std::expected<T, WalletError>& answer) {
        if (!answer) raise(error_class(ErrorClass::WalletError), text(answer.error()));
        return none();
    }
};

}  // namespace torvex::python
