#include "live/accounts.h"

namespace torvex {

Answer<double> OkxWallet::refresh_leverage(const Symbol& symbol) {
    const Answer<double> leverage = static_cast<OkxBackend&>(venue()).fetch_leverage(symbol);
    take_leverage(symbol, leverage ? std::optional(*leverage) : std::nullopt);
    return leverage;
}

}  // namespace torvex
