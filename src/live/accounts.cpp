#include "live/accounts.h"

namespace torvex {

std::optional<double> OkxWallet::leverage(const Symbol& symbol) const {
    if (const auto of_position = LiveWallet::leverage(symbol)) return of_position;
    const double* asked = leverage_.find(symbol);
    return asked ? std::optional(*asked) : std::nullopt;
}

Answer<double> OkxWallet::refresh_leverage(const Symbol& symbol) {
    const Answer<double> leverage = static_cast<OkxBackend&>(venue()).fetch_leverage(symbol);
    leverage ? void(leverage_[symbol] = *leverage) : leverage_.erase(symbol);
    return leverage;
}

}  // namespace torvex
