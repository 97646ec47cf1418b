// Long runs of random orders on random bars. After every bar a ledger of its own accounts for the cash, and a
// second wallet that was saved and loaded again and again must not differ from the first in a single bit.
#include <map>

#include "dice.h"
#include "paper.h"

namespace torvex {
namespace {

class Market : public Dice {
public:
    explicit Market(std::uint64_t seed, double gaps = 0) : Dice(seed), gaps_(gaps) {}

    // The next bar of most symbols, in any order.
    std::vector<SymbolBar> bars() {
        std::vector<SymbolBar> bars;
        for (auto& [symbol, price] : prices_) {
            if (chance(0.1)) continue;
            const double open = price * real(0.98, 1.02), close = open * real(0.95, 1.05);
            const double high = std::max(open, close) * real(1, 1.03),
                         low = std::min(open, close) * real(0.97, 1);
            Candle bar{open, high, low, close, real(0, 1e4)};
            if (chance(gaps_)) {
                double* const fields[] = {&bar.open, &bar.high, &bar.low, &bar.close, &bar.volume};
                *fields[below(5)] = chance(0.5) ? nan : infinity;
            }
            bars.push_back({symbol, bar});
            price = close;
        }
        shuffle(bars);
        return bars;
    }
    const Symbol& symbol() { return prices_[below(prices_.size())].first; }
    double price_near(const Wallet& wallet, const Symbol& symbol) {
        return wallet.price(symbol).value_or(100) * real(0.93, 1.07);
    }

private:
    double gaps_;  // how often a bar lacks something
    std::vector<std::pair<Symbol, double>> prices_{
        {btc, 100}, {eth, 50}, {sol, 20}, {Symbol("ADA"), 1}, {Symbol("XRP"), 2}};
};

// One order or another, the same for all the wallets, of the first so many kinds of size.
void submit(Market& market, std::span<PaperWallet* const> wallets, std::size_t kinds = 4) {
    const Symbol symbol = market.symbol();
    const double price = market.price_near(*wallets[0], symbol), held = wallets[0]->position(symbol).units;
    const Side side = market.chance(0.5) ? Side::buy : Side::sell;
    const Size sizes[] = {Size::units(std::round(market.real(0, 1000) / price)),
                          Size::funds_fraction(market.real(0, 1)), Size::position_fraction(market.real(0, 2)),
                          Size::value_fraction(market.real(0, 1.5))};
    const Size size = sizes[market.below(kinds)];
    const std::size_t action = market.below(12);
    const OrderId id{market.below(4000)};
    for (PaperWallet* wallet : wallets) {
        if (action < 4) wallet->set(symbol, side, size);
        if (action == 4) wallet->set_position({symbol, held * 0.5});
        if (action == 5) wallet->close(symbol);
        if (action == 6 || action == 7) wallet->set_stop(symbol, price, size);
        if (action == 8) wallet->set_take_profit(symbol, price, size);
        if (action == 9 || action == 10) wallet->set_limit(symbol, side, size, price);
        if (action == 11) wallet->cancel(id);
    }
}

// The cash and the positions that the fills, the carry and the interest must leave behind.
struct Ledger {
    double cash;
    std::map<Symbol, double> positions, bars_since{};  // its last one

    void charge(std::span<const SymbolBar> bars, const PaperSettings& settings, double yearly_carry) {
        const double year = *settings.bar_year_fraction,
                     interest = std::max(-cash, 0.0) * settings.margin_rate * year;
        for (const auto& [symbol, units] : positions) ++bars_since[symbol];
        for (const SymbolBar& bar : bars) {
            const double held = std::fabs(positions[bar.symbol]) * std::exchange(bars_since[bar.symbol], 0.0),
                         carry = held * bar.bar.open * yearly_carry * year;
            if (std::isfinite(carry)) cash -= carry;
        }
        cash -= interest;
    }
    void book(const Fill& fill) {
        cash -= fill.signed_units() * fill.price + fill.commission;
        positions[fill.symbol] += fill.signed_units();
    }
};

struct Run {
    const char* name;
    PaperSettings settings;
    double gaps = 0;
};
class RandomRun : public testing::TestWithParam<Run> {};

TEST_P(RandomRun, KeepsItsBooksAndNeverNoticesThatItWasSaved) {
    const PaperSettings& settings = GetParam().settings;
    const double carry = 0.05;
    const TradingCosts costs{PercentageCommission{0.001}, FixedBpsSpread{5},
                             VolumeParticipationSlippage{0.1, 0.5, 2.0}, AnnualRate{carry, {}, {}}};
    const auto opened = [&] {
        PaperWallet wallet = wallet_with(10'000, settings);
        for (const char* symbol : {"BTC", "ETH", "SOL", "ADA", "XRP"})
            wallet.set_costs_for(Symbol(symbol), costs);
        return wallet;
    };
    Market market(7, GetParam().gaps);
    PaperWallet steady = opened(), resumed = opened();
    PaperWallet* const both[] = {&steady, &resumed};
    Ledger ledger{10'000, {}};
    std::size_t fills = 0, fitted = 0;

    for (int number = 0; number < 5'000; ++number) {
        SCOPED_TRACE(number);
        const std::vector<SymbolBar> bars = market.bars();
        ledger.charge(bars, settings, carry);
        const std::vector<Fill> filled = steady.advance(bars);
        ASSERT_EQ(told(resumed.advance(bars)), told(filled));
        for (const Fill& fill : filled) {
            ledger.book(fill);
            fitted += fill.requested_units > fill.units;
        }
        fills += filled.size();

        double worth = ledger.cash;
        for (const auto& [symbol, units] : ledger.positions) {
            ASSERT_NEAR(steady.position(symbol).units, units, 1e-6);
            worth += units * steady.price(symbol).value_or(0);
        }
        ASSERT_NEAR(steady.funds(), ledger.cash, 1e-5);
        if (std::isfinite(worth)) {
            ASSERT_NEAR(steady.equity(), worth, 1e-5);
        }
        ledger.cash = steady.funds();  // so that roundings don't add up
        if (worth < 5'000) {
            for (PaperWallet* wallet : both) wallet->adjust_funds(10'000);
            ledger.cash += 10'000;
        }

        for (std::size_t orders = market.below(4); orders > 0; --orders) submit(market, both);
        const std::string state = steady.snapshot_state().write();
        ASSERT_EQ(resumed.snapshot_state().write(), state);
        ASSERT_EQ(refusals(resumed), refusals(steady));
        if (market.chance(0.2)) {
            resumed = opened();
            ASSERT_TRUE(resumed.restore_state(*parse_json(state)));
        }
    }
    EXPECT_GT(fills, 2'000);
    EXPECT_GT(fitted, 100);
}

const Run runs[] = {
    {"cash", {.bar_year_fraction = 0.001}},
    {"margin",
     {.leverage = 3,
      .max_gross = 2,
      .margin_rate = 0.1,
      .maintenance_margin = 0.4,
      .bar_year_fraction = 0.001}},
    {"gaps", {.leverage = 2, .margin_rate = 0.1, .bar_year_fraction = 0.001}, 0.05},
};
INSTANTIATE_TEST_SUITE_P(Accounts, RandomRun, testing::ValuesIn(runs),
                         [](const auto& run) { return run.param.name; });

// A run on an account that holds something trades as it would beside the same cash alone, and leaves what it
// found. The limit on exposure is that of the whole account, so it is out of reach here.
TEST(RunsBesideHoldings, TradeAsOnTheirOwn) {
    Market market(11);
    PaperWallet alone = wallet_with(10'000, {.max_gross = 1e6}), beside = alone;
    PaperWallet* const both[] = {&alone, &beside};
    for (PaperWallet* wallet : both) wallet->advance(market.bars());
    const std::pair<Symbol, double> holdings[] = {{btc, 3}, {sol, -5}, {eth, 4}};
    for (const auto& [symbol, units] : holdings) {
        beside.adjust_funds(1e6);
        for (PaperWallet* wallet : both) {
            wallet->update(symbol, flat(100));
            wallet->settle_position(symbol, wallet == &beside ? units : 0.0);
        }
    }
    beside.adjust_funds(alone.funds() + 500 - beside.funds());  // what the short has brought in is owed
    beside.begin_run({});

    std::size_t fills = 0;
    for (int number = 0; number < 3'000; ++number) {
        SCOPED_TRACE(number);
        const std::vector<SymbolBar> bars = market.bars();
        const std::vector<Fill> filled = alone.advance(bars);
        ASSERT_EQ(told(beside.advance(bars)), told(filled));
        ASSERT_EQ(refusals(beside), refusals(alone));
        ASSERT_NEAR(beside.equity(), alone.equity(), 1e-4);
        fills += filled.size();
        for (std::size_t orders = market.below(4); orders > 0; --orders) submit(market, both);
        if (alone.equity() < 5'000) {
            for (PaperWallet* wallet : both) wallet->adjust_funds(10'000);
        }
    }
    EXPECT_GT(fills, 500);

    beside.flatten();
    beside.end_run();
    for (const auto& [symbol, units] : holdings) EXPECT_EQ(beside.position(symbol).units, units);
}

// Where prices stand still and trading is free, no orders make an account richer or poorer.
TEST(StandingPrices, LeaveTheEquityAsItIs) {
    const std::vector<SymbolBar> bars{{btc, flat(100)},
                                      {eth, flat(1e-9)},
                                      {sol, flat(1e9)},
                                      {Symbol("ADA"), flat(1)},
                                      {Symbol("XRP"), flat(2)}};
    PaperWallet wallet = wallet_with(1000, {.leverage = 3});
    PaperWallet* const wallets[] = {&wallet};
    Market market(3);
    for (int number = 0; number < 2'000; ++number) {
        wallet.advance(bars);
        ASSERT_NEAR(wallet.equity(), 1000, 1e-6) << told({wallet.orders().back()});
        for (int order = 0; order < 3; ++order) submit(market, wallets);
    }
    EXPECT_GT(wallet.orders().size(), 1'000);
}

}  // namespace
}  // namespace torvex
