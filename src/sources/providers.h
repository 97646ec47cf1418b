// The providers of market data. Each serves some cadences, and has further columns beside the prices.
#pragma once

#include "sources/provider.h"

namespace torvex {

struct Binance : Provider {
    Binance() : Provider("https://api.binance.com") {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;
};

// Binance's perpetual contracts in USD, with funding, premium, open interest and the ratios of long to short.
struct BinanceFutures : Provider {
    BinanceFutures() : Provider("https://fapi.binance.com") {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;

    bool bars_only = false;
};

// Binance's archive of files, one for a month or a day.
struct BinanceVision : Provider {
    enum class Market { spot, futures };

    explicit BinanceVision(Market market) : Provider("https://data.binance.vision"), market(market) {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;

    Market market;
};

struct Okx : Provider {
    Okx() : Provider("https://www.okx.com") {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;
};

// At most the latest 720 bars.
struct Kraken : Provider {
    Kraken() : Provider("https://api.kraken.com") {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;
};

struct Coinbase : Provider {
    Coinbase() : Provider("https://api.coinbase.com") {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;
};

// What coins are worth, without bars.
struct CoinGecko : Provider {
    CoinGecko();
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;

    std::string vs_currency = "usd";
    std::string user_agent;
    std::optional<std::string> api_key;  // at first what COINGECKO_API_KEY holds
};

// Stocks, funds, indices and currencies. It lists no symbols.
struct Yahoo : Provider {
    Yahoo() : Provider("https://query1.finance.yahoo.com", {.only_http_1 = true}) {}
    Result<Series> bars(const Wanted& wanted, http::Transfers& transfers) const override;
    Result<std::vector<std::string>> tickers(http::Transfers& transfers) const override;

    bool is_adjusted = true;  // for splits and dividends
    std::string user_agent = "Mozilla/5.0 (compatible; torvex)";
};

}  // namespace torvex
