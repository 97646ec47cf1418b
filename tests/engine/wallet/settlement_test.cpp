#include "paper.h"

namespace torvex {
namespace {

constexpr const char* no_price = "no price has been fed for this symbol";
constexpr const char* no_funds = "insufficient funds for this buy";

std::uint64_t next_id(const PaperWallet& wallet) {
    return *wallet.snapshot_state()["next_id"].unsigned_integer();
}

TEST(SettlePosition, TakesOneIdAndTwoWhereItIsRefused) {
    PaperWallet wallet(1000);
    EXPECT_EQ(told(wallet.settle_position(btc, 1)), "");
    EXPECT_EQ(refusals(wallet), fill("BTC 0 market: {}", no_price));
    wallet.update(btc, flat(100));
    EXPECT_EQ(told(wallet.settle_position(btc, 4)), "buy 4 BTC at 100, market 1");
    EXPECT_EQ(told(wallet.settle_position(btc, 4 + 5e-9)), "");
    EXPECT_EQ(told(wallet.settle_position(btc, 11)), "");
    EXPECT_EQ(refusals(wallet), fill("BTC 4 market: {}", no_funds));
    EXPECT_EQ(next_id(wallet), 5);
}

TEST(SettlePending, SellsFirstAndSizesBeforeTheFirstFill) {
    PaperWallet wallet(1000);
    hold(wallet, eth, 10, 100);
    wallet.update(btc, flat(50));
    wallet.set_limit(btc, Side::sell, Size::units(1), 150);
    wallet.set_limit(eth, Side::sell, Size::units(1), 150);
    wallet.set(btc, Side::buy, Size::value_fraction(0.5));
    wallet.set(eth, Side::buy, Size::value_fraction(0.5));
    EXPECT_EQ(told(wallet.settle_pending()), "sell 5 ETH at 100, market 4; buy 10 BTC at 50, market 3");
    EXPECT_EQ(told(wallet.settle_pending()), "");
    EXPECT_EQ(next_id(wallet), 5);
    EXPECT_TRUE(wallet.snapshot_state()["limits"].object()->empty()) << "settling a symbol drops its entries";
}

TEST(Flatten, SellsLongsBeforeItBuysShortsBack) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    hold(wallet, eth, -5, 50);
    hold(wallet, sol, 5, 20);
    wallet.adjust_funds(100 - wallet.funds());
    wallet.set_limit(Symbol("ADA"), Side::buy, Size::units(1), 1);
    EXPECT_EQ(told(wallet.flatten()),
              "sell 5 SOL at 20, market 4; sell 5 BTC at 100, market 5; buy 5 ETH at 50, market 6");
    EXPECT_TRUE(wallet.snapshot_state()["limits"].object()->empty());
    EXPECT_EQ(told(wallet.flatten()), "");
    EXPECT_EQ(next_id(wallet), 7);
}

TEST(Flatten, BuysAShortBackWhateverItCosts) {
    PaperWallet wallet(1000);
    hold(wallet, eth, -5, 50);
    wallet.adjust_funds(-1200);
    EXPECT_EQ(told(wallet.flatten()), "buy 5 ETH at 50, market 1");
    EXPECT_EQ(wallet.funds(), -200);
}

TEST(Flatten, ClosesOnABarWithoutAClose) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    wallet.update(btc, bar(120, 121, 119, std::nan("")));
    EXPECT_EQ(told(wallet.flatten()), "sell 5 BTC at 119, market 1");
}

TEST(SettlePosition, LeavesWhatItKeepsGuarded) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    wallet.set_stop(btc, 90, Size::position_fraction(1));
    EXPECT_EQ(told(wallet.settle_position(btc, 2)), "sell 3 BTC at 100, market 2");
    EXPECT_EQ(told(wallet.update(btc, flat(80))), "sell 2 BTC at 80, stop 1");
}

// What it may not have reached yet is the price at which it settles, not that of the bar before.
TEST(SettlePending, LeavesTheNewSideOfAPositionGuarded) {
    PaperWallet wallet(1000);
    wallet.update(btc, flat(80));
    hold(wallet, btc, -5, 100);
    wallet.set(btc, Side::buy, Size::units(5));
    wallet.set_stop(btc, 90, Size::position_fraction(1));
    EXPECT_EQ(told(wallet.settle_pending()), "buy 10 BTC at 100, market 1");
    EXPECT_EQ(told(wallet.update(btc, flat(85))), "sell 5 BTC at 85, stop 2");
}

}  // namespace
}  // namespace torvex
