// The three accounts of the tests, each with its simulated venue.
#pragma once

#include <gtest/gtest.h>

#include "live/live_wallet.h"
#include "network.h"

namespace torvex {

struct Venue {
    const char* name;
    bool is_spot;
    std::vector<const char*> symbols;
    Network::Server server;
    std::function<std::unique_ptr<VenueBackend>(Outside)> connect;
};
const std::vector<Venue>& venues();
inline void PrintTo(const Venue& venue, std::ostream* out) { *out << venue.name; }

// A venue with prices, and the way to it.
struct Marketplace {
    explicit Marketplace(const Venue& venue, std::uint64_t seed = 1);

    LiveWallet open() { return LiveWallet(venue.connect(network.outside())); }
    Symbol symbol(std::size_t number) const { return Symbol(venue.symbols[number]); }
    std::vector<SymbolBar> bars() const;  // of the prices now

    const Venue& venue;
    Exchange exchange;
    Network network;
};

}  // namespace torvex
