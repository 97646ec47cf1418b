#include "paper.h"

namespace torvex {
namespace {

constexpr const char* no_price = "no price has been fed for this symbol";
constexpr const char* bad_price = "the fed price is not strictly positive";
constexpr const char* no_number = "the requested quantity is not a finite number";
constexpr const char* no_funds = "insufficient funds for this buy";
constexpr const char* too_much = "this fill would exceed the account's gross exposure limit";

TEST(Submission, TakesAnIdWhateverTheAnswer) {
    PaperWallet wallet(1000);
    EXPECT_EQ(answer(wallet.set(btc, Side::buy, Size::units(infinity))), no_price);
    EXPECT_EQ(answer(wallet.set_position({btc, infinity})), no_number);
    EXPECT_EQ(answer(wallet.set_stop(btc, 95, Size::units(1))), "2");
    EXPECT_EQ(answer(wallet.set_stop(btc, nan, Size::units(1))), no_number);
    EXPECT_EQ(refusals(wallet),
              fill("BTC 0 market: {}; BTC 1 market: {}; BTC 3 market: {}", no_price, no_number, no_number));
    EXPECT_EQ(refusals(wallet), "");

    // A limit without a price is no order: no id and no record.
    EXPECT_EQ(answer(wallet.set_limit(btc, Side::buy, Size::units(nan), 0)), bad_price);
    EXPECT_EQ(refusals(wallet), "");
    EXPECT_EQ(answer(wallet.set_limit(btc, Side::buy, Size::units(nan), 90)), no_number);
    EXPECT_EQ(answer(wallet.set_limit(btc, Side::buy, Size::units(1), 90)), "5");
    wallet.update(btc, flat(0));
    EXPECT_EQ(answer(wallet.set(btc, Side::buy, Size::units(1))), bad_price);
}

TEST(Submission, IsRefusedWhereTheAccountCouldNotCarryIt) {
    const struct {
        double leverage, held, target;
        const char* answer;
    } rows[] = {
        {1, 0, 10, "accepted"},   {1, 0, 10.5, no_funds},  {1, 0, -9, "accepted"},
        {1, 0, -10.5, too_much},  {2, 0, 15, "accepted"},  {2, 0, 25, too_much},
        {1, 10, -10, "accepted"}, {1, 10, 10, "accepted"}, {1, -10, -10, "accepted"},
    };
    for (const auto& row : rows) {
        PaperWallet wallet = wallet_with(1000, {.leverage = row.leverage});
        hold(wallet, btc, row.held, 100);
        const Submission target = wallet.set_position({btc, row.target});
        const Submission sized =
            wallet.set(btc, row.target < 0 ? Side::sell : Side::buy, Size::units(row.target));
        EXPECT_EQ(target ? "accepted" : answer(target), row.answer) << row.held << " to " << row.target;
        EXPECT_EQ(sized ? "accepted" : answer(sized), row.answer) << row.held << " to " << row.target;
    }
}

TEST(Submission, ReplacesTheEarlierOrderOfItsKind) {
    PaperWallet wallet(1000);
    wallet.update(btc, flat(100));
    wallet.set(btc, Side::buy, Size::units(1));
    wallet.set(btc, Side::buy, Size::units(2));
    wallet.set_limit(btc, Side::sell, Size::units(0), 110);
    wallet.set_limit(btc, Side::sell, Size::units(1), 120);
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "buy 2 BTC at 100, market 1");
    EXPECT_EQ(told(wallet.update(btc, flat(115))), "");
    EXPECT_EQ(told(wallet.update(btc, flat(120))), "sell 3 BTC at 120, limit 3") << "the size is a target";
}

TEST(Cancel, WithdrawsWhateverOrderHasTheId) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 1, 100);
    const auto market = wallet.close(btc), stop = wallet.set_stop(btc, 95, Size::position_fraction(1)),
               profit = wallet.set_take_profit(btc, 105, Size::position_fraction(1)),
               limit = wallet.set_limit(btc, Side::buy, Size::units(2), 95);
    wallet.cancel(*market);
    wallet.cancel(*stop);
    wallet.cancel(*limit);
    wallet.cancel({99});
    EXPECT_EQ(told(wallet.update(btc, flat(95))), "");
    EXPECT_EQ(told(wallet.update(btc, flat(105))), "sell 1 BTC at 105, take_profit 3");
    EXPECT_EQ(profit->number, 3);
}

TEST(Awaited, IsWhatAnOrderThatWaitsWillComeTo) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 2, 100);
    wallet.set_position({btc, 3});
    wallet.begin_run({});
    EXPECT_EQ(wallet.awaited(btc).units, 0) << "the user's order is none of the run";
    wallet.cancel_market(btc);
    wallet.update(eth, flat(10));
    wallet.set(eth, Side::sell, Size::value_fraction(0.5));
    EXPECT_NEAR(wallet.awaited(eth).units, -40, 1e-9);
    wallet.cancel_market(eth);
    EXPECT_EQ(wallet.awaited(eth).units, 0);
    EXPECT_EQ(told(wallet.update(eth, flat(10))), "");
    wallet.end_run();
    EXPECT_EQ(wallet.awaited(btc).units, 3);
}

TEST(AdjustFunds, RefusesOnlyWhatTakesCashAway) {
    const struct {
        double funds, delta, left;
    } rows[] = {{1000, -1000, 0},   {1000, -1000.000005, -0.000005}, {1000, -1001, 1000}, {-500, 100, -400},
                {-500, -100, -500}, {1000, infinity, 1000},          {1000, nan, 1000}};
    for (const auto& row : rows) {
        PaperWallet wallet(row.funds);
        EXPECT_EQ(wallet.adjust_funds(row.delta).has_value(), row.left != row.funds) << row.delta;
        EXPECT_NEAR(wallet.funds(), row.left, 1e-9) << row.delta;
    }
}

TEST(Retention, BoundsTheLogs) {
    PaperWallet wallet(1000);
    wallet.set_retention(2);
    for (int i = 0; i < 4; ++i) wallet.close(btc);
    EXPECT_EQ(refusals(wallet), fill("BTC 2 market: {}; BTC 3 market: {}", no_price, no_price));
    for (int i = 0; i < 2; ++i) wallet.close(btc);  // drops those that were taken
    EXPECT_EQ(refusals(wallet), fill("BTC 4 market: {}; BTC 5 market: {}", no_price, no_price));
}

TEST(Reset, StartsAgainUnderTheSameSettingsAndCosts) {
    PaperWallet wallet = wallet_with(1000, {.leverage = 2});
    wallet.set_costs_for(btc, {.commission = FixedCommission{1}});
    hold(wallet, btc, 5, 100);
    wallet.set_stop(btc, 90, Size::units(1));
    wallet.reset();
    EXPECT_EQ(wallet.snapshot_state(), PaperWallet(1000).snapshot_state());
    EXPECT_TRUE(wallet.orders().empty());
    hold(wallet, btc, 15, 100);
    EXPECT_EQ(wallet.funds(), -501);
}

TEST(Copy, GoesOnByItself) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    PaperWallet copy = wallet;
    hold(copy, btc, 2, 100);
    EXPECT_EQ(wallet.position(btc).units, 5);
}

TEST(Settings, AreRefusedOutsideTheirRange) {
    const struct {
        PaperSettings settings;
        const char* refusal;
    } rows[] = {
        {{.leverage = 0}, "leverage must be finite and > 0, got 0"},
        {{.max_gross = infinity}, "max_gross must be finite and > 0, got inf"},
        {{.margin_rate = -0.5}, "margin_rate must be finite and >= 0, got -0.5"},
        {{.maintenance_margin = 1.5}, "maintenance_margin must be finite and in (0, 1], got 1.5"},
        {{.maintenance_margin = nan}, "maintenance_margin must be finite and in (0, 1], got NaN"},
    };
    for (const auto& row : rows) {
        const auto wallet = PaperWallet::create(1000, row.settings);
        ASSERT_FALSE(wallet) << row.refusal;
        EXPECT_EQ(wallet.error().text(), row.refusal);
    }
    EXPECT_DOUBLE_EQ(year_fraction({Frequency::Unit::month, 2}), 60 / 365.25);
}

}  // namespace
}  // namespace torvex
