/*
 * Gives Python the functions fetch and tickers, which find a provider by its id and pass the work
 * to fetch_frame or list_tickers. A constant table pairs the ids with functions that make clients,
 * so a client comes into being when a call asks for it, and the pointer to it is released when
 * that call ends. An id outside the table raises a ValueError that names the known ones. Both
 * functions take their arguments in the order in which source_functions declares them.
 */
#include <algorithm>

#include "python/src/sources/asking.h"
#include "python/src/sources/clients.h"

namespace torvex::python {
namespace {

using ProviderPtr = std::shared_ptr<const Provider>;
using Market = BinanceVision::Market;

// Fixes the constructor's arguments at compile time, so that clients with and without settings fit
// the same plain function pointer: make<BinanceVision, Market::spot> calls
// make_shared<BinanceVision>(Market::spot).
template <class T, auto... settings>
ProviderPtr make() {
    return std::make_shared<T>(settings...);
}

struct ProviderRow {
    std::string_view id;
    ProviderPtr (*make)();
};
// A new provider needs a row here. The message for unknown ids picks it up by itself, while the
// docstrings below list the ids by hand.
constexpr ProviderRow kProviders[] = {
    {"binance", make<Binance>},
    {"okx", make<Okx>},
    {"kraken", make<Kraken>},
    {"coinbase", make<Coinbase>},
    {"yfinance", make<Yahoo>},
    {"cg", make<CoinGecko>},
    {"binance-futures", make<BinanceFutures>},
    {"binance-vision", make<BinanceVision, Market::spot>},
    {"binance-vision-futures", make<BinanceVision, Market::futures>},
};

ProviderPtr make_provider(std::string_view id) {
    // The whole id has to match, letter case included: "binance" does not find "binance-vision",
    // and "Binance" finds nothing.
    const auto row = std::ranges::find(kProviders, id, &ProviderRow::id);
    if (row != std::end(kProviders)) return row->make();
    std::vector<std::string_view> ids;
    for (const ProviderRow& known : kProviders) ids.push_back(known.id);
    raise(PyExc_ValueError, fill("unknown provider {}. Known providers: {}", in_quotes(id), joined(ids, ", ")));
}

Ref fetch(Arguments& arguments) {
    const auto id = arguments.take<std::string_view>();
    // The other arguments are taken before the provider is made, so what is refused here costs no
    // client.
    FetchArguments fetched = FetchArguments::take(arguments);
    // The temporary pointer lives until the end of the whole statement, so the provider outlasts
    // fetch_frame, which gets a reference to it.
    return fetch_frame(*make_provider(id), std::move(fetched));
}

std::vector<std::string> tickers(Arguments& arguments) {
    return list_tickers(*make_provider(arguments.take<std::string_view>()));
}

}  // namespace

Functions source_functions() {
    return {
        function<"fetch", "provider, symbol, freq=\"1d\", since=\"2020-01-01\", until=None, output=\"polars\"",
                 fetch>(
            "The bars of one symbol, as the `fetch` method of the provider's client with its defaults gives them.\n\n"
            "    fetch(\"binance\", \"BTCUSDT\", \"1h\", since=\"2024-01-01\", output=\"pandas\")\n\n"
            "`provider` is one of these, and `symbol` what it calls the instrument:\n\n"
            "- \"binance\", \"okx\", \"kraken\", \"coinbase\": spot markets of cryptocurrencies\n"
            "- \"yfinance\": stocks, funds, indices and currencies\n"
            "- \"cg\": what coins are worth, without bars\n"
            "- \"binance-futures\": live USD-M perpetuals with the funding rate and positioning columns\n"
            "- \"binance-vision\": the public archive, spot\n"
            "- \"binance-vision-futures\": the archive's USD-M tree: the same columns as \"binance-futures\", deeper but\n"
            "  about two days behind\n\n"
            "`freq` is a number and a unit (m, h, d, w, M). `since` and `until` are days such as \"2024-01-31\", \"today\"\n"
            "or \"30d ago\"; `until` is exclusive. `output` is \"polars\", \"pandas\", or \"dict\" for a dict of lists.\n\n"
            "Up to now, \"binance\", \"okx\", \"coinbase\", \"yfinance\" and \"binance-futures\" end with a bar that is still\n"
            "forming. The prices of \"binance-vision-futures\" end with the last month that was published, and its other\n"
            "columns go on: drop the rows without a close before a run, in pandas by `frame.dropna(subset=[\"close\"])`, in\n"
            "polars by `frame.filter(polars.col(\"close\").is_not_nan())`. Polars takes NaN for larger than all numbers:\n"
            "`frame.fill_nan(None)` makes nulls of them before you compare."),
        function<"tickers", "provider", tickers>(
            "The symbols that a provider's `fetch` takes, sorted.\n\n"
            "`provider` is \"binance\", \"okx\", \"kraken\", \"coinbase\", \"cg\", \"binance-futures\", \"binance-vision\" or\n"
            "\"binance-vision-futures\". \"yfinance\" is accepted by `fetch`, but raises `FetchError` here: it has no list.\n\n"
            "Each venue writes the same instrument its own way. A symbol written another venue's way yields an empty\n"
            "series rather than an error."),
    };
}

}  // namespace torvex::python
