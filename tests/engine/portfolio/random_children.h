// Strategies of every shape that trade at random, and a market for them. The same seed always gives the same.
#pragma once

#include <functional>
#include <random>

#include "backtest/drive.h"
#include "indicators/ops/arithmetic.h"
#include "portfolio/portfolio.h"
#include "strategies/basket.h"
#include "strategies/multi_asset.h"
#include "strategies/pairs.h"
#include "strategies/single_asset.h"
#include "wallet/paper.h"

namespace torvex {

// A random signal or number, the same wherever its chain runs.
template <class Out>
class Noise final : public Cloned<Noise<Out>, Snapshot, Out> {
public:
    Noise(std::uint64_t seed, std::function<Maybe<Out>(double uniform)> read)
        : seed_(seed), read_(std::move(read)) {}

    Maybe<Out> update(const Snapshot&) override {
        ++bar_;
        return value();
    }
    Maybe<Out> value() const override {
        std::uint64_t mixed = seed_ + bar_ * 0x9e3779b97f4a7c15;
        for (const int shift : {30, 27, 31}) mixed = (mixed ^ mixed >> shift) * 0xbf58476d1ce4e5b9;
        return read_(static_cast<double>(mixed >> 11) * 0x1p-53);
    }
    Readiness readiness() const override { return {}; }
    void reset() override { bar_ = 0; }
    Json save_state() const override { return bar_; }
    Status load_state(const Json& saved) override { return load(saved, bar_); }

private:
    std::uint64_t seed_, bar_ = 0;
    std::function<Maybe<Out>(double uniform)> read_;
};

class Dice {
public:
    explicit Dice(std::uint64_t seed) : random_(seed) {}

    double uniform(double low, double high) { return std::uniform_real_distribution(low, high)(random_); }
    bool chance(double probability) { return uniform(0, 1) < probability; }
    std::size_t below(std::size_t count) { return random_() % count; }

    Signal signal(double probability) {
        return Noise<bool>(random_(), [=](double drawn) { return drawn < probability; });
    }
    Source source(double low, double high) {
        return Noise<double>(random_(), [=](double drawn) -> MaybeReal { return low + drawn * (high - low); });
    }

private:
    std::mt19937_64 random_;
};

inline const Symbol symbols[] = {Symbol("BTC"), Symbol("ETH"), Symbol("SOL"), Symbol("ADA")};

// Rules with stops and targets some way from the entry.
inline LegRules random_rules(Dice& dice, const Joint<Position>& position, double size) {
    LegRules rules;
    rules.enter_long = dice.signal(0.1);
    rules.exit_long = dice.signal(0.1);
    rules.enter_short = dice.signal(0.1);
    rules.exit_short = dice.signal(0.1);
    rules.sizing = dice.chance(0.5) ? constant_source(size) : dice.source(0.3 * size, size);
    const auto level = [&](double away) -> std::optional<Source> {
        if (dice.chance(0.3)) return {};
        return over(MulOp(), entry_of(position), constant_source(1 + away));
    };
    rules.long_stop = level(-0.05);
    rules.long_target = level(0.07);
    rules.short_stop = level(0.05);
    rules.short_target = level(-0.07);
    return rules;
}

inline std::unique_ptr<Strategy> random_single(double equity, std::uint64_t seed) {
    Dice dice(seed);
    const Symbol symbol = symbols[dice.below(2)];
    const Joint<Position> position;
    const SingleAssetRules rules{random_rules(dice, position, 1.0), dice.signal(0.1)};
    return std::make_unique<SingleAsset>(symbol, rules, Joint(Book(equity)), position);
}

inline std::unique_ptr<Strategy> random_pair(double equity, std::uint64_t seed) {
    Dice dice(seed);
    PairsRules rules;
    rules.long_enter = dice.signal(0.1);
    rules.long_exit = dice.signal(0.1);
    rules.short_enter = dice.signal(0.1);
    rules.short_exit = dice.signal(0.1);
    const Joint<Book> book{Book(equity)};
    return std::make_unique<Pairs>(Scope{symbols[0], book}, Scope{symbols[1], book}, rules, dice.signal(0.1));
}

inline std::unique_ptr<Strategy> random_many(double equity, std::uint64_t seed) {
    const auto rules = [seed](const Scope& scope) {
        Dice dice(seed + scope.symbol.hash());
        return random_rules(dice, scope.position, 0.4);
    };
    return std::make_unique<MultiAsset>(Joint(Book(equity)), rules, Universe::floating(),
                                        Dice(seed + 1).signal(0.1));
}

inline std::unique_ptr<Strategy> random_basket(double equity, std::uint64_t seed) {
    const auto rules = [seed](const Scope& scope) {
        Dice dice(seed + scope.symbol.hash());
        BasketRules rules;
        static_cast<Levels&>(rules) = random_rules(dice, scope.position, 1.0);
        rules.score = dice.source(0, 1);
        rules.size = constant_source(0.5);
        return rules;
    };
    const Selection selection = Selection::top_bottom(1, 1, Selection::everything());
    return std::make_unique<Basket>(
        Joint(Book(equity)),
        Basket::Setup{.rules = rules, .selection = selection, .rebalance = Dice(seed + 1).signal(0.1)});
}

using MakeChild = std::unique_ptr<Strategy> (*)(double equity, std::uint64_t seed);
inline constexpr MakeChild random_shapes[] = {random_single, random_pair, random_many, random_basket};

// Bars that mostly have all symbols, and open some way from the last close.
inline std::vector<Snapshot> random_bars(std::size_t count, std::uint64_t seed) {
    Dice dice(seed);
    double prices[] = {100, 50, 20, 1};
    std::vector<Snapshot> bars(count);
    for (Snapshot& bar : bars) {
        for (std::size_t i = 0; i < std::size(symbols); ++i) {
            if (dice.chance(0.02)) continue;
            const double open = prices[i] * dice.uniform(0.98, 1.02), close = open * dice.uniform(0.97, 1.031);
            const double high = std::max(open, close) * dice.uniform(1, 1.02),
                         low = std::min(open, close) * dice.uniform(0.98, 1);
            bar.push(symbols[i], {}, {Candle{open, high, low, close, 1e6}, {}, {}});
            prices[i] = close;
        }
    }
    return bars;
}

}  // namespace torvex
