#include "accounts.h"

#include "live/venue/coinbase.h"
#include "live/venue/kraken.h"
#include "live/venue/okx.h"
#include "servers.h"

namespace torvex {
namespace {

// A key of nobody.
constexpr const char* kPrivateKey =
    "-----BEGIN EC PRIVATE KEY-----\n"
    "MHcCAQEEINMDMeCIylNM1MI0IrEsJP9FCyqZdu2jCK6RhgJpeAE2oAoGCCqGSM49\n"
    "AwEHoUQDQgAEsJptC47U7k23ADVRGIGtwIzqUB8uiTOzSZ+P2ivydT5ocxaowV68\n"
    "3TaWYB4Rj4aGrP0daDrmqXgDpn3qXROTmQ==\n"
    "-----END EC PRIVATE KEY-----\n";

}  // namespace

const std::vector<Venue>& venues() {
    static const std::vector<Venue> venues{
        {"okx",
         false,
         {"BTC-USDT-SWAP", "ETH-USDT-SWAP", "SOL-USDT-SWAP"},
         okx_server,
         [](Outside outside) {
             return std::make_unique<OkxBackend>(OkxAccess{"key", "secret", "phrase"}, std::move(outside));
         }},
        {"kraken",
         true,
         {"XBTUSD", "ETHUSD", "SOLUSD"},
         kraken_server,
         [](Outside outside) {
             KrakenAccess access = *KrakenAccess::read("key", "c2VjcmV0");
             access.agrees_to_trading = true;
             return std::make_unique<KrakenBackend>(std::move(access), "USD", std::move(outside));
         }},
        {"coinbase",
         true,
         {"BTC-USD", "ETH-USD", "SOL-USD"},
         coinbase_server,
         [](Outside outside) {
             return std::make_unique<CoinbaseBackend>(CoinbaseAccess{"name", *SigningKey::read(kPrivateKey)},
                                                      "USD", std::move(outside));
         }},
    };
    return venues;
}

Marketplace::Marketplace(const Venue& venue, std::uint64_t seed)
    : venue(venue), exchange(venue.is_spot, seed), network(exchange, venue.server) {
    for (const char* symbol : venue.symbols) exchange.prices[Symbol(symbol)] = 100;
}

std::vector<SymbolBar> Marketplace::bars() const {
    std::vector<SymbolBar> bars;
    for (const auto& [symbol, price] : exchange.prices)
        bars.push_back({symbol, {price, price, price, price, 1}});
    return bars;
}

}  // namespace torvex
