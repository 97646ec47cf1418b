// What the tests of the paper wallet share: short ways to feed bars and to read fills.
#pragma once

#include <gtest/gtest.h>

#include "reals.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

inline const Symbol btc("BTC"), eth("ETH"), sol("SOL");

inline Candle bar(double open, double high, double low, double close) {
    return {open, high, low, close, 100.0};
}
inline Candle flat(double price) { return bar(price, price, price, price); }

inline PaperWallet wallet_with(double funds, PaperSettings settings = {}) {
    return *PaperWallet::create(funds, std::move(settings));
}

// "sell 2.5 BTC at 100, stop 3", one for each fill.
inline std::string told(const std::vector<Fill>& fills) {
    std::vector<std::string> lines;
    for (const Fill& fill : fills) {
        lines.push_back(torvex::fill("{} {} {} at {}, {} {}", fill.side == Side::buy ? "buy" : "sell",
                                     std::round(fill.units * 1e6) / 1e6, fill.symbol.str(),
                                     std::round(fill.price * 1e6) / 1e6, text(fill.kind), fill.id.number));
    }
    return joined(lines, "; ");
}

// "BTC 3 stop: insufficient funds for this buy", one for each refusal since the last call.
inline std::string refusals(PaperWallet& wallet) {
    std::vector<std::string> lines;
    for (const Rejection& rejection : wallet.take_rejections()) {
        lines.push_back(fill("{} {} {}: {}", rejection.symbol.str(), rejection.id.number, text(rejection.kind),
                             text(rejection.error)));
    }
    return joined(lines, "; ");
}

inline std::string answer(const Submission& submission) {
    return submission ? std::to_string(submission->number) : std::string(text(submission.error()));
}

// Buys or sells until the position is there, at the price of a flat bar.
inline void hold(PaperWallet& wallet, const Symbol& symbol, double units, double price) {
    wallet.update(symbol, flat(price));
    wallet.settle_position(symbol, units);
    ASSERT_NEAR(wallet.position(symbol).units, units, 1e-9) << refusals(wallet);
}

}  // namespace torvex
