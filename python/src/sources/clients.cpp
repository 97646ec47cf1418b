#include "python/src/sources/clients.h"

#include "python/src/sources/asking.h"

namespace torvex::python {
namespace {

template <class Client>
Ref fetch(const Client& client, Arguments& arguments) {
    return fetch_frame(client, FetchArguments::take(arguments));
}
template <class Client>
std::vector<std::string> tickers(const Client& client) {
    return list_tickers(client);
}

// What all clients do, each with words of its own.
template <class Client>
std::vector<Callable> methods(const char* about_fetch, const char* about_tickers) {
    return {method<"fetch", "symbol, freq=\"1d\", since=\"2020-01-01\", until=None, *, output=\"polars\"",
                   fetch<Client>>(about_fetch),
            method<"tickers", "", tickers<Client>>(about_tickers)};
}

// Replaces a setting by an argument that is not None.
void set(std::string& setting, std::optional<std::string> argument) {
    if (argument) setting = std::move(*argument);
}

template <class Client>
Client make(Arguments& arguments) {
    Client client;
    set(client.base_url, arguments.take<std::optional<std::string>>());
    return client;
}

Yahoo make_yahoo(Arguments& arguments) {
    Yahoo client;
    client.is_adjusted = arguments.take<bool>();
    set(client.base_url, arguments.take<std::optional<std::string>>());
    set(client.user_agent, arguments.take<std::optional<std::string>>());
    return client;
}

CoinGecko make_coingecko(Arguments& arguments) {
    CoinGecko client;
    if (auto key = arguments.take<std::optional<std::string>>()) client.api_key = std::move(key);
    set(client.vs_currency, arguments.take<std::optional<std::string>>());
    set(client.base_url, arguments.take<std::optional<std::string>>());
    set(client.user_agent, arguments.take<std::optional<std::string>>());
    return client;
}

BinanceFutures make_binance_futures(Arguments& arguments) {
    BinanceFutures client;
    client.bars_only = arguments.take<bool>();
    set(client.base_url, arguments.take<std::optional<std::string>>());
    return client;
}

BinanceVision make_binance_vision(Arguments& arguments) {
    const std::string market = lower_case(arguments.take<std::string_view>());
    auto base_url = arguments.take<std::optional<std::string>>();
    const bool is_futures = market == "futures" || market == "um";
    if (!is_futures && market != "spot") {
        raise(PyExc_ValueError, fill("market must be 'spot' or 'futures' (got {})", in_quotes(market)));
    }
    BinanceVision client(is_futures ? BinanceVision::Market::futures : BinanceVision::Market::spot);
    set(client.base_url, std::move(base_url));
    return client;
}

}  // namespace

template <>
const ClassRow& class_row<Binance>() {
    static const ClassRow row = {
        .name = "Binance",
        .doc =
            "A Binance klines client.\n\n"
            "Symbols are written together: \"BTCUSDT\".\n\n"
            "    Binance().fetch(\"BTCUSDT\", \"1h\", since=\"30d ago\")",
        .constructor = constructor<"base_url=None", make<Binance>>(),
        .methods = methods<Binance>(
            "The bars of one symbol, such as \"BTCUSDT\".\n\n"
            "`freq` is 1, 3, 5, 15 or 30m, 1, 2, 4, 6, 8 or 12h, 1 or 3d, 1w or 1M. Beside the prices stand\n"
            "`quote_volume`, `n_trades`, `taker_buy_base_volume` and `taker_buy_quote_volume`.",
            "The spot symbols that are traded now, sorted."),
    };
    return row;
}

template <>
const ClassRow& class_row<Okx>() {
    static const ClassRow row = {
        .name = "Okx",
        .doc =
            "An OKX candlesticks client (spot).\n\n"
            "Symbols are written with a hyphen: \"BTC-USDT\".\n\n"
            "    Okx().fetch(\"BTC-USDT\", \"4h\", since=\"2024-01-01\")",
        .constructor = constructor<"base_url=None", make<Okx>>(),
        .methods = methods<Okx>(
            "The bars of one instrument, such as \"BTC-USDT\".\n\n"
            "`freq` is 1, 3, 5, 15 or 30m, 1, 2, 4, 6 or 12h, 1, 2 or 3d, 1w, 1 or 3M, all aligned to UTC. Beside the\n"
            "prices stand `vol_ccy` and `quote_volume`.",
            "The spot instruments that are live, sorted."),
    };
    return row;
}

template <>
const ClassRow& class_row<Kraken>() {
    static const ClassRow row = {
        .name = "Kraken",
        .doc =
            "A Kraken spot OHLC client.\n\n"
            "Symbols are written together: \"XBTUSD\". Kraken serves the latest 720 bars: a series that should begin\n"
            "earlier begins later than asked.\n\n"
            "    Kraken().fetch(\"XBTUSD\", \"1d\", since=\"1w ago\")",
        .constructor = constructor<"base_url=None", make<Kraken>>(),
        .methods = methods<Kraken>(
            "The bars of one pair, such as \"XBTUSD\", without the one still forming.\n\n"
            "`freq` is 1, 5, 15 or 30m, 1 or 4h, 1 or 15d, or 1w. Beside the prices stand `vwap` and `n_trades`.",
            "The alternative names of the pairs that are online, sorted."),
    };
    return row;
}

template <>
const ClassRow& class_row<Coinbase>() {
    static const ClassRow row = {
        .name = "Coinbase",
        .doc =
            "A Coinbase Advanced Trade candles client (spot).\n\n"
            "Symbols are written with a hyphen: \"BTC-USD\".\n\n"
            "    Coinbase().fetch(\"BTC-USD\", \"6h\", since=\"2024-01-01\")",
        .constructor = constructor<"base_url=None", make<Coinbase>>(),
        .methods =
            methods<Coinbase>("The bars of one product, such as \"BTC-USD\": prices and volume alone.\n\n"
                              "`freq` is 1, 5, 15 or 30m, 1, 2 or 6h, or 1d.",
                              "The spot products that are online and can be traded, sorted."),
    };
    return row;
}

template <>
const ClassRow& class_row<Yahoo>() {
    static const ClassRow row = {
        .name = "Yahoo",
        .doc =
            "A Yahoo Finance chart-API client (stocks, ETFs, indices, FX).\n\n"
            "Symbols are Yahoo's own: \"AAPL\", \"^GSPC\", \"EURUSD=X\". Prices are adjusted for splits and dividends, and\n"
            "`raw_close` is the close as it was; with `adjusted=False` they are as they were, and `adj_close` is the\n"
            "adjusted one.\n\n"
            "    Yahoo(adjusted=False).fetch(\"AAPL\", since=\"2020-01-01\")",
        .constructor = constructor<"*, adjusted=True, base_url=None, user_agent=None", make_yahoo>(),
        .methods = methods<Yahoo>(
            "The bars of one symbol, such as \"AAPL\", and their other close.\n\n"
            "`freq` is 1, 2, 5, 15, 30, 60 or 90m, 1h, 1 or 5d, 1w, 1 or 3M. Yahoo serves short ones for recent days only.",
            "Always raises `FetchError`: Yahoo lists no symbols."),
    };
    return row;
}

template <>
const ClassRow& class_row<CoinGecko>() {
    static const ClassRow row = {
        .name = "CoinGecko",
        .doc =
            "A CoinGecko client — market-cap / volume / supply columns, **no OHLCV**.\n\n"
            "Symbols are coin ids: \"bitcoin\", not \"BTC\". Values are in `vs_currency`, \"usd\" unless told otherwise. The\n"
            "key is taken from COINGECKO_API_KEY where `api_key` is not given.\n\n"
            "    CoinGecko(vs_currency=\"eur\").fetch(\"bitcoin\", since=\"90d ago\")",
        .constructor =
            constructor<"*, api_key=None, vs_currency=None, base_url=None, user_agent=None", make_coingecko>(),
        .methods = methods<CoinGecko>(
            "What a coin was worth, such as \"bitcoin\": the first sample of each bar.\n\n"
            "`freq` is any number of hours, 1d, 1w or 1M. The columns are `price`, `market_cap`, `total_volume` and\n"
            "`circulating_supply`.",
            "Every coin id, sorted."),
    };
    return row;
}

template <>
const ClassRow& class_row<BinanceVision>() {
    static const ClassRow row = {
        .name = "BinanceVision",
        .doc =
            "Binance Vision — the public historical archive — as a **candle** provider.\n\n"
            "`market` is \"spot\", or \"futures\" (or \"um\") for USD-M perpetuals. Symbols are written as for `Binance`.\n"
            "Files come out monthly, so that the current month is missing. One without prices between others is an error, and of\n"
            "one without funding or premium you are warned. A symbol of which there is nothing is an error, too.\n\n"
            "    BinanceVision(\"futures\").fetch(\"BTCUSDT\", \"1h\", since=\"2021-01-01\")",
        .constructor = constructor<"market=\"spot\", *, base_url=None", make_binance_vision>(),
        .methods = methods<BinanceVision>(
            "The bars of one symbol, such as \"BTCUSDT\".\n\n"
            "`freq` is as for `Binance` but for 3d, and from 1h to 1d for futures. The columns are those of `Binance`, and\n"
            "for futures those of `BinanceFutures`.",
            "The symbols that the live exchange trades in this market, sorted: the archive has no list."),
    };
    return row;
}

template <>
const ClassRow& class_row<BinanceFutures>() {
    static const ClassRow row = {
        .name = "BinanceFutures",
        .doc =
            "Binance USD-M perpetuals, served live by the perpetuals REST service.\n\n"
            "Symbols are written together: \"BTCUSDT\". With `bars_only` nothing but the bars is asked for, and the\n"
            "columns of funding, premium, open interest and ratios stay empty.\n\n"
            "    BinanceFutures().fetch(\"BTCUSDT\", \"1h\", since=\"30d ago\")",
        .constructor = constructor<"*, bars_only=False, base_url=None", make_binance_futures>(),
        .methods = methods<BinanceFutures>(
            "The bars of one contract, such as \"BTCUSDT\".\n\n"
            "`freq` is as for `Binance`. Beside its columns stand `funding_rate`, the sum of what was settled within the\n"
            "bar, and as they were last `premium_index`, `open_interest`, `open_interest_value`, `long_short_ratio`,\n"
            "`top_trader_account_ratio`, `top_trader_position_ratio` and `taker_long_short_ratio`. Open interest and\n"
            "ratios are served for the last 30 days only.",
            "The perpetual contracts that are traded now, sorted."),
    };
    return row;
}

}  // namespace torvex::python
