// What an account held before a run, and the orders that its owner had placed.
#include "paper.h"

namespace torvex {
namespace {

TEST(Holdings, CountInNothingThatARunAsksFor) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 4, 100);
    wallet.begin_run({});
    EXPECT_EQ(wallet.equity(), 600);
    EXPECT_EQ(wallet.position(btc).units, 0);
    EXPECT_TRUE(wallet.positions().empty());

    wallet.set(btc, Side::buy, Size::value_fraction(0.5));
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "buy 3 BTC at 100, market 1");
    wallet.set_stop(btc, 90, Size::position_fraction(1));
    EXPECT_EQ(told(wallet.update(btc, flat(80))), "sell 3 BTC at 80, stop 2");
    EXPECT_EQ(wallet.positions().size(), 0u);

    // What still works after the run leaves the holdings alone as well, even in a wallet that was saved since.
    wallet.set(btc, Side::sell, Size::units(1));
    for (const bool has_ended : {false, true}) {
        if (has_ended) wallet.end_run();
        PaperWallet later(0);
        ASSERT_TRUE(later.restore_state(*parse_json(wallet.snapshot_state().write())));
        EXPECT_EQ(told(later.update(btc, flat(80))), "sell 1 BTC at 80, market 3");
        EXPECT_EQ(later.position(btc).units, has_ended ? 3 : -1);
        later.end_run();
        EXPECT_EQ(later.position(btc).units, 3);
    }
}

TEST(Holdings, AreStillTradedByTheirOwnersOrders) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 4, 100);
    wallet.set_stop(btc, 95, Size::position_fraction(0.5));
    wallet.set_stop(eth, 1, Size::units(1));
    wallet.set(sol, Side::buy, Size::units(1));  // refused: no price yet
    wallet.begin_run({});
    EXPECT_EQ(refusals(wallet), "");

    wallet.set_position({btc, 2});
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "buy 2 BTC at 100, market 4");
    EXPECT_EQ(told(wallet.update(btc, flat(90))), "");  // the owner's stop sells 2 of his 4
    EXPECT_EQ(wallet.orders().back().units, 2);
    EXPECT_EQ(wallet.position(btc).units, 2);
    EXPECT_EQ(wallet.equity(), 600 - 2 * 10);

    // A ruin closes what is the run's, and withdraws its orders alone.
    wallet.set_stop(btc, 80, Size::position_fraction(1));
    EXPECT_EQ(told(wallet.flatten()), "sell 2 BTC at 90, market 6");
    wallet.end_run();
    EXPECT_EQ(wallet.position(btc).units, 2);
    EXPECT_EQ(wallet.snapshot_state()["protective"].object()->size(), 1u);
}

TEST(Holdings, OnTheShortSideBringARunNoMoney) {
    PaperWallet wallet(1000);
    hold(wallet, btc, -4, 100);
    wallet.begin_run({});
    EXPECT_EQ(wallet.equity(), 1000);
    wallet.update(btc, flat(150));
    EXPECT_EQ(wallet.equity(), 1000);
}

// A run that goes on owns what its strategy holds, or else what its account was saved with.
TEST(Holdings, OfARunThatGoesOnStayItsOwn) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 4, 100);
    wallet.begin_run(std::vector<Units>{{btc, 1}});
    EXPECT_EQ(wallet.position(btc).units, 1);
    EXPECT_EQ(wallet.equity(), 700);
    wallet.settle_position(eth, 0);
    PaperWallet later(0);
    ASSERT_TRUE(later.restore_state(*parse_json(wallet.snapshot_state().write())));
    later.begin_run({});
    EXPECT_EQ(told(later.flatten()), "sell 1 BTC at 100, market 2");
    EXPECT_EQ(later.equity(), 700);
}

// A sum of fills of a coin that costs next to nothing is off by more than another coin's smallest position.
TEST(Holdings, OfACheapCoinLeaveNoRemainder) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 0.1, 1e-7);
    wallet.begin_run({});
    for (const double target : {1.1e9, 0.3e9, 2.7e9, 0.0}) {
        wallet.settle_position(btc, target);
        EXPECT_EQ(wallet.position(btc).units, target);
    }
    EXPECT_TRUE(wallet.positions().empty());
    wallet.end_run();
    EXPECT_EQ(wallet.position(btc).units, 0.1);
}

TEST(Holdings, HaveNoPartInAnOrderThatIsSizedAfterTheRun) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 4, 100);
    wallet.begin_run({});
    wallet.set(btc, Side::buy, Size::value_fraction(0.5));
    wallet.end_run();
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "buy 3 BTC at 100, market 1");
}

TEST(Holdings, CostTheirOwnerWhatIsChargedForThem) {
    PaperWallet wallet = wallet_with(1000, {.max_gross = 4, .bar_year_fraction = 0.1});
    wallet.set_costs_for(btc, {{}, {}, {}, AnnualRate{0.5, {}, {}}});
    hold(wallet, btc, 4, 100);
    wallet.begin_run({});
    wallet.update(btc, flat(100));
    EXPECT_EQ(wallet.equity(), 600);
    EXPECT_EQ(wallet.snapshot_state()["funds"], Json(600.0 - 20));
    for (const double target : {1.0, -4.0}) {
        wallet.settle_position(btc, target);
        const double before = wallet.equity();
        wallet.update(btc, flat(100));
        EXPECT_NEAR(wallet.equity(), before - std::fabs(target) * 5, 1e-9);
    }
}

TEST(Holdings, AreNoPartOfALiquidationThatTheRunSees) {
    PaperWallet wallet = wallet_with(1000, {.leverage = 4, .maintenance_margin = 0.2});
    hold(wallet, btc, 20, 100);
    wallet.begin_run({});
    wallet.set_position({btc, 10});
    wallet.update(btc, flat(100));
    EXPECT_EQ(told(wallet.update(btc, flat(75))), "sell 10 BTC at 75, liquidation 2");
    EXPECT_EQ(wallet.orders().back().units, 30);
    EXPECT_EQ(wallet.equity(), -1000 - 250 + 0);
    wallet.end_run();
    EXPECT_TRUE(wallet.positions().empty());
}

// Where a run has sold as much as its owner holds, the account holds nothing. Both still have what is theirs.
TEST(Holdings, AndARunThatCancelThemOutBothStay) {
    PaperWallet wallet = wallet_with(1000, {.leverage = 4});
    hold(wallet, btc, 2, 100);
    wallet.set_stop(btc, 50, Size::position_fraction(1));
    wallet.begin_run({});
    wallet.set_position({btc, -2});
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "sell 2 BTC at 100, market 2");
    ASSERT_EQ(wallet.positions().size(), 1u);
    EXPECT_EQ(wallet.positions()[0].units, -2);
    EXPECT_EQ(wallet.equity(), 800);
    wallet.update(btc, flat(110));
    EXPECT_EQ(wallet.equity(), 780);
    EXPECT_EQ(told(wallet.flatten()), "buy 2 BTC at 110, market 3");
    wallet.end_run();
    EXPECT_EQ(wallet.position(btc).units, 2);
    EXPECT_EQ(told(wallet.update(btc, flat(40))), "sell 2 BTC at 40, stop 1");
}

TEST(Holdings, AreLeftAloneByTheOrdersOfAnEarlierRunToo) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 4, 100);
    wallet.begin_run({});
    wallet.set_position({btc, 2});
    wallet.update(btc, flat(100));
    wallet.set_stop(btc, 90, Size::position_fraction(1));
    wallet.end_run();
    wallet.begin_run({});
    wallet.set_position({btc, 1});
    wallet.update(btc, flat(100));
    EXPECT_EQ(told(wallet.update(btc, flat(80))), "");
    EXPECT_EQ(wallet.orders().back().units, 2);
    wallet.end_run();
    EXPECT_EQ(wallet.position(btc).units, 5);
}

}  // namespace
}  // namespace torvex
