// The accounts of the three venues.
#pragma once

#include "live/live_wallet.h"
#include "live/venue/coinbase.h"
#include "live/venue/kraken.h"
#include "live/venue/okx.h"

namespace torvex {

class OkxWallet final : public LiveWallet {
public:
    explicit OkxWallet(OkxAccess access, Outside outside = Outside::real())
        : LiveWallet(std::make_unique<OkxBackend>(std::move(access), std::move(outside))) {}

    Answer<double> refresh_leverage(const Symbol& symbol);
};

class KrakenWallet final : public LiveWallet {
public:
    KrakenWallet(KrakenAccess access, std::string quote_ccy, Outside outside = Outside::real())
        : LiveWallet(
              std::make_unique<KrakenBackend>(std::move(access), std::move(quote_ccy), std::move(outside))) {}
};

class CoinbaseWallet final : public LiveWallet {
public:
    CoinbaseWallet(CoinbaseAccess access, std::string quote_ccy, Outside outside = Outside::real())
        : LiveWallet(
              std::make_unique<CoinbaseBackend>(std::move(access), std::move(quote_ccy), std::move(outside))) {}
};

}  // namespace torvex
