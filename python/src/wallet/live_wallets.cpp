#include "python/src/toolkit/interrupt.h"
#include "python/src/wallet/wallet_methods.h"

namespace torvex::python {
namespace {

using Name = std::optional<std::string>;

template <class T>
T made_or_raise(Result<T> made) {
    if (!made) raise(error_class(ErrorClass::WalletError), fill("decode error: {}", made.error().text()));
    return std::move(*made);
}

OkxWallet make_okx(Arguments& arguments, bool is_demo) {
    const auto api_key = arguments.take<std::string>();
    const auto api_secret = arguments.take<std::string>();
    const auto passphrase = arguments.take<std::string>();
    const auto td_mode = arguments.take<Name>();
    OkxAccess access = value_or_raise(OkxAccess::read(api_key, api_secret, passphrase, arguments.take<Name>()));
    access.td_mode = td_mode.value_or(access.td_mode);
    access.demo = is_demo;
    return OkxWallet(std::move(access), Outside::real(is_interrupted));
}
OkxWallet make_okx_demo(Arguments& arguments) { return make_okx(arguments, true); }
OkxWallet make_okx_mainnet(Arguments& arguments) { return make_okx(arguments, false); }

KrakenWallet make_kraken(Arguments& arguments) {
    const auto api_key = arguments.take<std::string>();
    const auto api_secret = arguments.take<std::string>();
    const auto quote_ccy = arguments.take<Name>(), agreement = arguments.take<Name>();
    if (agreement && *agreement != "agree")
        raise(PyExc_ValueError, fill("trading_agreement must be 'agree' (got {})", in_quotes(*agreement)));
    KrakenAccess access = made_or_raise(KrakenAccess::read(api_key, api_secret));
    access.agrees_to_trading = agreement.has_value();
    return {std::move(access), quote_ccy.value_or("USD"), Outside::real(is_interrupted)};
}

CoinbaseWallet make_coinbase(Arguments& arguments) {
    const auto key_name = arguments.take<std::string>();
    const auto private_key = arguments.take<std::string>();
    const auto quote_ccy = arguments.take<Name>();
    return {made_or_raise(CoinbaseAccess::read(key_name, private_key)), quote_ccy.value_or("USD"),
            Outside::real(is_interrupted)};
}

template <class W>
void refresh_account(W& wallet) {
    const auto read = unlocked([&] { return wallet.refresh_account(); });
    if (read) return;
    raise_signals();
    raise(error_class(ErrorClass::WalletError), read.error().text);
}
double refresh_leverage(OkxWallet& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto leverage = unlocked([&] { return wallet.refresh_leverage(symbol); });
    if (leverage) return *leverage;
    raise_signals();
    raise(PyExc_ValueError, leverage.error().text);
}
template <class W>
std::vector<std::string> look_at(W& wallet, Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    std::vector<std::string> seen = unlocked([&] { return wallet.look_at(symbol); });
    raise_signals();
    return seen;
}
template <class W>
std::vector<std::string> errors(const W& wallet) {
    return wallet.errors();
}

template <class W>
std::vector<Callable> methods(std::vector<Callable> own) {
    own.push_back(method<"refresh_account", "", refresh_account<W>>(
        "Read balances, positions and orders now. Raises `WalletError` where the venue does not answer."));
    own.push_back(method<"look_at", "symbol", look_at<W>>(
        "What the venue tells of the account and a symbol, line by line. Nothing is ordered, so begin with this where a key is\n"
        "new."));
    own.push_back(method<"errors", "", errors<W>>("What the venue could not do or answer, oldest first."));
    return wallet_methods<W>(std::move(own));
}

const std::string kAboutLiveAccounts =
    "\n\nOrders are sent at once, and a call ends when their fate is known. Their fills come from the next `update` or\n"
    "`poll_fills`. Shares of the account are sized by what the market pays now. What is held together is worth at most\n"
    "the account's money, unless a size above 1 asks for more. A stop and a take-profit are kept in step with the\n"
    "position, which a fill at the venue changes as well. Coins that a limit order is to sell can't have a stop, too.\n"
    "`errors()` tells what went wrong.\n\n"
    "The account is read when it is first needed, and then at most once a second. The text of `snapshot_state`\n"
    "holds the orders that the wallet tracks, so that another process can go on from it. It is good for the same account\n"
    "alone.";

}  // namespace

template <>
const ClassRow& class_row<OkxWallet>() {
    static const std::string doc =
        "A real account that trades perpetual swaps on OKX, for USDT.\n\n"
        "Symbols are written as the venue does, \"BTC-USDT-SWAP\", and amounts are in coins. The account's position mode\n"
        "has to be net, and its account mode must have swaps. Accounts of the EEA have none. A key is known in its own region\n"
        "alone, whose `host` is \"www.okx.com\" unless you name another, such as \"app.okx.com\" for the US.\n"
        "What coins of your own that you sell there bring during a run counts as the run's money: give runs an account of\n"
        "their own.\n\n"
        "    wallet = OkxWallet.demo(api_key, api_secret, passphrase)\n"
        "    wallet.update(\"BTC-USDT-SWAP\", 64_000.0)\n"
        "    wallet.set(\"BTC-USDT-SWAP\", \"buy\", Size.value_frac(0.5))" +
        kAboutLiveAccounts;
    static const ClassRow row = {
        .name = "OkxWallet",
        .doc = doc.c_str(),
        .methods = methods<OkxWallet>({
            builder<"demo", "api_key, api_secret, passphrase, td_mode=None, *, host=None", make_okx_demo>(
                "An account that trades with play money. It needs keys that were made for demo trading."),
            builder<"mainnet", "api_key, api_secret, passphrase, td_mode=None, *, host=None", make_okx_mainnet>(
                "An account that trades with real money. `td_mode` is \"cross\", or \"isolated\" margin."),
            method<"refresh_leverage", "symbol", refresh_leverage>(
                "Ask the venue for a symbol's leverage, which `leverage` then gives."),
        }),
        .properties = wallet_properties<OkxWallet>({}),
        .advice =
            "`OkxWallet.demo(api_key, api_secret, passphrase)` opens an account, or `OkxWallet.mainnet` one with real money",
    };
    return row;
}

template <>
const ClassRow& class_row<CoinbaseWallet>() {
    static const std::string doc =
        "A real account that trades spot products on Coinbase Advanced Trade.\n\n"
        "Symbols are written with a hyphen, \"BTC-USD\", and all of them have to be paid for in `quote_ccy`. The key is given as\n"
        "the venue shows it, whether it is one of Ed25519 or of ECDSA.\n\n"
        "    wallet = CoinbaseWallet.mainnet(key_name, private_key_pem)" +
        kAboutLiveAccounts;
    static const ClassRow row = {
        .name = "CoinbaseWallet",
        .doc = doc.c_str(),
        .methods = methods<CoinbaseWallet>({
            builder<"mainnet", "key_name, private_key_pem, quote_ccy=None", make_coinbase>(
                "An account that trades with real money, in USD unless told otherwise."),
        }),
        .properties = wallet_properties<CoinbaseWallet>({}),
        .advice = "`CoinbaseWallet.mainnet(key_name, private_key_pem)` opens an account",
    };
    return row;
}

template <>
const ClassRow& class_row<KrakenWallet>() {
    static const std::string doc =
        "A real account that trades spot pairs on Kraken.\n\n"
        "Symbols are written together, \"XBTUSD\", and all of them have to be paid for in `quote_ccy`. Of a stop and a\n"
        "take-profit only the stop rests at the venue; the profit is taken by the first `update` or `poll_fills` that finds\n"
        "the market beyond it.\n"
        "Each process needs an API key of its own. A saved state belongs to that key, for the venue does not tell whose an\n"
        "account is: to go on with another key, set the state's `owner` to \"\".\n"
        "Accounts that are registered in Germany trade only with `trading_agreement=\"agree\"`, by which you give the consent\n"
        "that the venue asks for with each order.\n\n"
        "    wallet = KrakenWallet.mainnet(api_key, api_secret)" +
        kAboutLiveAccounts;
    static const ClassRow row = {
        .name = "KrakenWallet",
        .doc = doc.c_str(),
        .methods = methods<KrakenWallet>({
            builder<"mainnet", "api_key, api_secret, quote_ccy=None, *, trading_agreement=None", make_kraken>(
                "An account that trades with real money, in USD unless told otherwise."),
        }),
        .properties = wallet_properties<KrakenWallet>({}),
        .advice = "`KrakenWallet.mainnet(api_key, api_secret)` opens an account",
    };
    return row;
}

}  // namespace torvex::python
