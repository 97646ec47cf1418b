#include "allocations.h"
#include "paper.h"
#include "schema_of.h"

namespace torvex {
namespace {

constexpr const char* no_funds = "BTC 1 market: insufficient funds for this buy";

std::vector<Fill> advance(PaperWallet& wallet, std::vector<SymbolBar> bars) { return wallet.advance(bars); }

TEST(MarketOrders, ShareTheCashOfTheirBar) {
    for (const bool btc_first : {true, false}) {
        PaperWallet wallet(1000);
        hold(wallet, btc, 10, 100);
        wallet.update(eth, flat(50));
        wallet.set(eth, Side::buy, Size::value_fraction(1));
        wallet.close(btc);
        std::vector<SymbolBar> bars{{btc, flat(110)}, {eth, flat(55)}};
        if (!btc_first) std::swap(bars[0], bars[1]);
        EXPECT_EQ(told(advance(wallet, bars)), "sell 10 BTC at 110, market 2; buy 20 ETH at 55, market 1");
    }
}

TEST(MarketOrders, ServeTheOlderFirstWhateverTheOrderOfTheBars) {
    PaperWallet wallet(1000);
    advance(wallet, {{btc, flat(100)}, {eth, flat(50)}});
    wallet.set(eth, Side::buy, Size::value_fraction(1));
    wallet.set(btc, Side::buy, Size::value_fraction(1));
    EXPECT_EQ(told(advance(wallet, {{btc, flat(100)}, {eth, flat(50)}})), "buy 20 ETH at 50, market 0");
    EXPECT_EQ(refusals(wallet), no_funds);
}

TEST(MarketOrders, WaitForTheNextBarOfTheirSymbol) {
    PaperWallet wallet(1000);
    wallet.update(btc, flat(100));
    wallet.set(btc, Side::buy, Size::funds_fraction(0.5));
    EXPECT_EQ(told(wallet.update(eth, flat(50))), "");
    EXPECT_EQ(told(wallet.update(btc, bar(80, 120, 70, 100))), "buy 6.25 BTC at 80, market 0");
}

// A digit has slipped in the open of what is held.
TEST(MarketOrders, AreSizedByNoOpenOutsideOfItsBar) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    wallet.update(eth, flat(50));
    wallet.set(eth, Side::buy, Size::value_fraction(0.25));
    wallet.set_stop(btc, 95, Size::position_fraction(1));
    EXPECT_EQ(told(advance(wallet, {{btc, bar(1000, 101, 99, 100)}, {eth, flat(50)}})),
              "buy 5 ETH at 50, market 1");
    EXPECT_EQ(told(wallet.update(btc, bar(10, 101, 94, 96))), "sell 5 BTC at 95, stop 2");
}

TEST(SharesOfTheAccount, ShrinkToWhatItCanCarry) {
    const PaperSettings borrowing{.leverage = 3, .max_gross = 2};
    const Size all = Size::value_fraction(1), twice = Size::value_fraction(2), cash = Size::funds_fraction(1),
               half = Size::funds_fraction(0.5);
    const struct {
        const char* name;
        double held, funds, commission;  // below 1 a share, else an amount
        Side side;
        Size size;
        double position;  // at the end
        const char* refusals = "";
        PaperSettings settings{};
    } rows[] = {
        {"all-in pays its commission", 0, 1000, 0.01, Side::buy, all, 9.9},
        {"the ceiling bounds the multiple", 0, 1000, 0, Side::buy, all, 20, "", borrowing},
        {"a top-up takes what cash there is", 5, 100, 0, Side::buy, twice, 6},
        {"a top-up without cash leaves the holding", 5, 0, 0, Side::buy, twice, 5, no_funds},
        {"a top-up smaller than its commission too", 5, 2, 5, Side::buy, twice, 5, no_funds},
        {"an all-in order turns a short round", -5, 1000, 0.001, Side::buy, all, 4.99001},
        {"a short is bought back whatever it costs", -5, 300, 0, Side::buy, cash, 0},
        {"a share of no cash is none", 0, 0, 0, Side::buy, cash, 0},
        {"also where a part of it stays", -5, 100, 0, Side::sell, Size::units(1), -1},
        {"a share of the cash is added to what is held", 5, 500, 0, Side::buy, half, 7.5},
        {"no cash adds nothing, and sells nothing", 5, 0, 0, Side::buy, cash, 5},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        PaperWallet wallet = wallet_with(1e6, row.settings);
        hold(wallet, btc, row.held, 100);
        wallet.adjust_funds(row.funds - wallet.funds());
        if (row.commission < 1) {
            wallet.set_costs_for(btc, {.commission = PercentageCommission{row.commission}});
        } else {
            wallet.set_costs_for(btc, {.commission = FixedCommission{row.commission}});
        }
        wallet.set(btc, row.side, row.size);
        wallet.update(btc, flat(100));
        EXPECT_NEAR(wallet.position(btc).units, row.position, 1e-4);
        EXPECT_EQ(refusals(wallet), row.refusals);
        EXPECT_TRUE(wallet.funds() > -1e-5 || row.held < 0 || row.settings.exposure_ceiling() > 1.0);
    }
}

TEST(SharesOfTheAccount, AreNothingOfDebts) {
    PaperWallet wallet(-1000);
    for (const Size size : {Size::funds_fraction(1), Size::value_fraction(1)}) {
        wallet.update(btc, flat(100));
        wallet.set(btc, Side::buy, size);
        EXPECT_EQ(told(wallet.update(btc, flat(100))), "");
        EXPECT_EQ(refusals(wallet), "");
    }
}

TEST(SharesOfTheAccount, AreOfWhatItIsWorthAsTheOrderFills) {
    PaperWallet wallet(1000);
    hold(wallet, eth, 10, 50);
    wallet.update(btc, flat(100));
    wallet.update(eth, bar(50, 60, 50, 60));
    wallet.set(btc, Side::buy, Size::value_fraction(0.4));
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "buy 4.4 BTC at 100, market 1")
        << "at the last close of ETH";

    PaperWallet limited(1000);
    hold(limited, btc, 5, 100);
    limited.set_limit(btc, Side::sell, Size::value_fraction(0.5), 120);
    EXPECT_EQ(told(limited.update(btc, bar(100, 120, 100, 100))), "sell 9.583333 BTC at 120, limit 1")
        << "at the limit's own price";
}

TEST(SharesOfTheAccount, TellWhatWasAskedFor) {
    PaperWallet wallet(1000);
    wallet.set_costs_for(btc, {.commission = PercentageCommission{0.01}});
    wallet.update(btc, flat(100));
    wallet.set(btc, Side::buy, Size::value_fraction(1));
    const Fill filled = wallet.update(btc, flat(100)).at(0);
    EXPECT_DOUBLE_EQ(filled.units, 9.9);
    EXPECT_EQ(filled.requested_units, 10);
    EXPECT_DOUBLE_EQ(filled.commission, 9.9);
}

TEST(SharesOfTheAccount, FitAThinBarToo) {
    PaperWallet wallet(1000);
    wallet.set_costs_for(btc, {.slippage = VolumeParticipationSlippage{0.1, 0.5, 1.0}});
    wallet.update(btc, flat(100));
    wallet.set(btc, Side::sell, Size::value_fraction(2));
    const auto fills = wallet.update(btc, {100, 100, 100, 100, 1});
    EXPECT_EQ(refusals(wallet), "");
    ASSERT_EQ(fills.size(), 1);
    EXPECT_NEAR(fills[0].units * fills[0].price, 1000, 1e-4);
}

TEST(SharesOfTheAccount, LeaveAShortAloneWhereTheBarIsTooThinToAddToIt) {
    PaperWallet wallet(1000);
    hold(wallet, btc, -5, 100);
    wallet.set_costs_for(btc, {.slippage = VolumeParticipationSlippage{1, 0.5, 1.0}});
    wallet.set(btc, Side::sell, Size::value_fraction(1));
    EXPECT_EQ(told(wallet.update(btc, {100, 100, 100, 100, 1})), "");
    EXPECT_EQ(refusals(wallet), "BTC 1 market: the fed price is not strictly positive");
}

TEST(Costs, MoveThePriceAgainstTheTraderButNotOfLimits) {
    PaperWallet wallet(1000);
    const TradingCosts costs{.spread = FixedAbsoluteSpread{2}, .slippage = FixedBpsSlippage{100, 2.0}};
    hold(wallet, btc, 4, 100);
    wallet.set(btc, Side::buy, Size::units(5));
    wallet.set_stop(btc, 90, Size::units(1));
    wallet.set_limit(btc, Side::sell, Size::units(0), 110);
    wallet.set_costs_for(btc, costs);  // new costs reach orders that already work
    EXPECT_EQ(told(wallet.update(btc, flat(100))), "buy 1 BTC at 102.01, market 1");
    EXPECT_EQ(told(wallet.update(btc, flat(90))), "sell 1 BTC at 87.22, stop 2");
    EXPECT_EQ(told(wallet.update(btc, flat(110))), "sell 4 BTC at 110, limit 3");
}

TEST(ProtectiveLegs, FillAtTheirLevelOrAtAnOpenBeyondIt) {
    const struct {
        const char* name;
        double held;
        Candle bar;
        const char* fills;
    } rows[] = {
        {"long, stop", 2, bar(100, 101, 94, 95), "sell 2 BTC at 95, stop 1"},
        {"long, gap below the stop", 2, bar(90, 92, 88, 91), "sell 2 BTC at 90, stop 1"},
        {"long, within a hair of the stop", 2, bar(100, 101, 95 + 5e-9, 97), "sell 2 BTC at 95, stop 1"},
        {"long, take-profit", 2, bar(100, 106, 99, 100), "sell 2 BTC at 105, take_profit 2"},
        {"long, gap above the take-profit", 2, bar(107, 108, 106, 106), "sell 2 BTC at 107, take_profit 2"},
        {"long, both", 2, bar(100, 110, 90, 100), "sell 2 BTC at 95, stop 1"},
        {"long, neither", 2, bar(100, 104, 96, 100), ""},
        {"short, stop", -2, bar(100, 106, 99, 100), "buy 2 BTC at 105, stop 1"},
        {"short, gap above the stop", -2, bar(110, 112, 108, 111), "buy 2 BTC at 110, stop 1"},
        {"short, take-profit", -2, bar(100, 101, 94, 95), "buy 2 BTC at 95, take_profit 2"},
        {"flat", 0, bar(100, 110, 90, 100), ""},
    };
    for (const auto& row : rows) {
        PaperWallet wallet(1000);
        hold(wallet, btc, row.held, 100);
        wallet.set_stop(btc, row.held < 0 ? 105 : 95, Size::units(7));
        wallet.set_take_profit(btc, row.held < 0 ? 95 : 105, Size::position_fraction(1));
        EXPECT_EQ(told(wallet.update(btc, row.bar)), row.fills) << row.name;
        EXPECT_EQ(refusals(wallet), "") << row.name;
    }
}

TEST(ProtectiveLegs, RestUntilThePositionIsClosed) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    wallet.set_stop(btc, 95, Size::units(2));
    for (const char* fills :
         {"sell 2 BTC at 94, stop 1", "sell 2 BTC at 94, stop 1", "sell 1 BTC at 94, stop 1"}) {
        EXPECT_EQ(told(wallet.update(btc, flat(94))), fills);
    }
    hold(wallet, btc, 5, 100);
    EXPECT_EQ(told(wallet.update(btc, flat(94))), "") << "the leg has gone with its position";
}

// The strategy turns round and guards the new side in the same breath.
TEST(ProtectiveLegs, OfTheOldSideGoWhenThePositionTurns) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    wallet.set_take_profit(btc, 90, Size::position_fraction(1));  // before the order: it guarded the long
    wallet.set(btc, Side::sell, Size::units(5));
    wallet.set_stop(btc, 105, Size::position_fraction(1));
    EXPECT_EQ(told(wallet.update(btc, bar(100, 101, 85, 99))), "sell 10 BTC at 100, market 2");
    EXPECT_EQ(told(wallet.update(btc, bar(99, 106, 98, 104))), "buy 5 BTC at 105, stop 3");

    hold(wallet, btc, 5, 100);
    wallet.set(btc, Side::sell, Size::units(5));
    wallet.set_stop(btc, 95, Size::position_fraction(1));  // trails the long for one bar more
    EXPECT_EQ(told(wallet.update(btc, bar(100, 101, 94, 95))), "sell 10 BTC at 100, market 5");
}

TEST(Limits, FillAtTheirPriceOrBetter) {
    const struct {
        Side side;
        double limit;
        Candle bar;
        const char* fills;
    } rows[] = {
        {Side::sell, 105, bar(107, 108, 106, 106), "sell 3 BTC at 107, limit 1"},
        {Side::sell, 105, bar(100, 105, 99, 100), "sell 3 BTC at 105, limit 1"},
        {Side::sell, 105, bar(100, 104, 99, 100), ""},
        {Side::buy, 95, bar(93, 94, 92, 93), "buy 1 BTC at 93, limit 1"},
        {Side::buy, 95, bar(100, 101, 96, 100), ""},
    };
    for (const auto& row : rows) {
        PaperWallet wallet(1000);
        hold(wallet, btc, 1, 100);
        wallet.set_limit(btc, row.side, Size::units(2), row.limit);
        EXPECT_EQ(told(wallet.update(btc, row.bar)), row.fills) << row.limit;
        EXPECT_EQ(told(wallet.update(btc, row.bar)), "") << "a limit fills once";
    }
}

TEST(MarketOrders, ThatMakeAPositionSmallerAreNeverRefused) {
    PaperWallet wallet(1000);
    hold(wallet, btc, -5, 100);
    wallet.update(btc, flat(400));
    EXPECT_EQ(answer(wallet.close(btc)), "1") << "though it costs more than there is";
    EXPECT_EQ(told(wallet.update(btc, flat(400))), "buy 5 BTC at 400, market 1");
}

TEST(MarketOrders, ThatMakeAPositionSmallerMakeRoomForOthers) {
    PaperWallet wallet(1000);
    hold(wallet, sol, 5, 100);
    hold(wallet, btc, -5, 100);
    wallet.update(eth, flat(100));
    wallet.set(eth, Side::sell, Size::value_fraction(0.5));
    wallet.close(btc);
    EXPECT_EQ(told(advance(wallet, {{btc, flat(100)}, {eth, flat(100)}, {sol, flat(100)}})),
              "buy 5 BTC at 100, market 3; sell 5 ETH at 100, market 2");
}

// Of an order that turns a position round, the half that ends it does so. Or a pair that has lost would come back with one
// leg cut to what the old other one leaves.
TEST(MarketOrders, ThatTurnPositionsRoundMakeRoomForEachOther) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 5, 100);
    hold(wallet, eth, -5, 100);
    wallet.set(btc, Side::sell, Size::value_fraction(0.5));
    wallet.set(eth, Side::buy, Size::value_fraction(0.5));
    EXPECT_EQ(told(advance(wallet, {{btc, flat(60)}, {eth, flat(110)}})),
              "sell 11.25 BTC at 60, market 2; buy 8.409091 ETH at 110, market 3");
}

// There is room for one of the two.
TEST(MarketOrders, ThatTurnPositionsRoundLeaveTheirRoomOnce) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 10, 100);
    wallet.update(eth, flat(100));
    wallet.set(eth, Side::sell, Size::value_fraction(1.0));
    wallet.set(btc, Side::sell, Size::value_fraction(1.0));
    EXPECT_EQ(told(advance(wallet, {{btc, flat(100)}, {eth, flat(100)}})),
              "sell 10 ETH at 100, market 1; sell 10 BTC at 100, market 2");
}

TEST(Limits, WaitForTheirPriceHoweverSmallItIs) {
    PaperWallet wallet(1000);
    wallet.set_limit(btc, Side::buy, Size::units(1e9), 4e-9);
    EXPECT_EQ(told(wallet.update(btc, flat(5e-9))), "");
    EXPECT_EQ(told(wallet.update(btc, flat(3e-9))), "buy 1000000000 BTC at 0, limit 0");
}

// What is held counts at the last price that is known, so the account always knows what it can carry.
TEST(ExposureLimit, HoldsWhileTheDataHasGaps) {
    constexpr const char* too_much = "this fill would exceed the account's gross exposure limit";
    PaperWallet wallet = wallet_with(1000, {.leverage = 2});
    hold(wallet, btc, 1, 100);
    hold(wallet, eth, 2, 50);
    wallet.update(eth, flat(nan));
    EXPECT_EQ(wallet.equity(), 1000);
    EXPECT_EQ(answer(wallet.set_position({btc, 20})), too_much);
    EXPECT_EQ(answer(wallet.set_position({btc, 19})), "3");
    wallet.set_limit(btc, Side::buy, Size::units(1000), 100);
    EXPECT_EQ(told(advance(wallet, {{btc, flat(100)}, {eth, flat(nan)}})), "buy 18 BTC at 100, market 3");
    EXPECT_EQ(refusals(wallet), fill("BTC 2 market: {}; BTC 4 limit: {}", too_much, too_much));
    EXPECT_EQ(told(wallet.flatten()), "sell 2 ETH at 50, market 5; sell 19 BTC at 100, market 6");
}

Atom funding(double rate, std::int64_t time) {
    return {{}, OverlayInfo(schema_of({{"funding_rate", OverlayType::Real}}), {rate}), Timestamp{time}};
}

TEST(Carry, IsChargedForWhatWasHeldComingIntoTheBar) {
    PaperWallet wallet(1000);
    wallet.set_costs_for(btc, {.carry = FundingRate{}});
    wallet.observe(btc, funding(0.001, 1));
    hold(wallet, btc, 2, 100);
    EXPECT_EQ(wallet.funds(), 800);
    for (const auto& [rate, funds] : {std::pair{0.001, 799.8}, {nan, 799.8}, {-0.001, 800.0}}) {
        wallet.observe(btc, funding(rate, 2));
        wallet.update(btc, flat(100));
        EXPECT_DOUBLE_EQ(wallet.funds(), funds);
    }
    wallet.update(btc, flat(100));
    EXPECT_DOUBLE_EQ(wallet.funds(), 800) << "a sample counts for one bar";
    EXPECT_EQ(wallet.carry_coverage(), (CarryCoverage{4, 2}));

    wallet.observe(btc, funding(0.001, 3));
    wallet.update(btc, bar(nan, nan, nan, nan));
    EXPECT_DOUBLE_EQ(wallet.funds(), 800) << "a bar without an open spoils nothing";
}

// A perpetual swap pays three times a day, and its prices may come once.
TEST(Carry, OfFundingIsPaidOnTheNextBarOfTheSymbol) {
    PaperWallet wallet(1000);
    wallet.set_costs_for(btc, {.carry = FundingRate{}});
    wallet.observe(btc, funding(0.5, 0));
    wallet.advance({});
    hold(wallet, btc, 2, 100);
    for (const double rate : {0.001, 0.002, -0.001}) {
        wallet.observe(btc, funding(rate, 1));
        wallet.advance({});
        ASSERT_TRUE(wallet.restore_state(*parse_json(wallet.snapshot_state().write())));
    }
    EXPECT_EQ(wallet.funds(), 800);
    wallet.observe(btc, funding(0.003, 2));
    for (int bar = 0; bar < 2; ++bar) wallet.update(btc, flat(100));
    EXPECT_DOUBLE_EQ(wallet.funds(), 799) << "0.005 of 200, once";
    EXPECT_EQ(wallet.carry_coverage(), (CarryCoverage{2, 1}));
}

// Its bars may come less often than those of others, or be fed in a call of their own.
TEST(Carry, OfASymbolIsForAllTheTimeSinceItsLastBar) {
    constexpr std::int64_t day = 86'400'000;
    const auto funds_after = [](const std::vector<std::vector<Symbol>>& calls) {
        PaperWallet wallet(1000);
        wallet.set_costs_for(eth, {.carry = AnnualRate{0.1, {}, {}}});
        wallet.observe(eth, {{}, {}, Timestamp{0}});
        hold(wallet, eth, -5, 100);
        for (const std::int64_t today : {1, 2, 3, 4, 5, 6}) {
            const bool is_weekend = today == 3 || today == 4;
            for (const std::vector<Symbol>& symbols : calls) {
                std::vector<SymbolBar> bars;
                for (const Symbol& symbol : symbols) {
                    if (symbol == eth && is_weekend) continue;
                    wallet.observe(symbol, {{}, {}, Timestamp{today * day}});
                    bars.push_back({symbol, flat(100)});
                }
                wallet.advance(bars);
                EXPECT_TRUE(wallet.restore_state(*parse_json(wallet.snapshot_state().write())));
            }
        }
        return wallet.funds();
    };
    const double alone = funds_after({{eth}});
    EXPECT_NEAR(alone, 1500 - 500 * 0.1 * 6 * 86'400 / 3.15576e7, 1e-9);
    EXPECT_EQ(funds_after({{btc, eth}}), alone);
    EXPECT_EQ(funds_after({{btc}, {eth}}), alone);
}

// Bars without times are counted instead.
TEST(Carry, OfASymbolIsForAllTheBarsSinceItsLast) {
    PaperWallet wallet = wallet_with(1000, {.bar_year_fraction = 0.01});
    wallet.set_costs_for(eth, {.carry = AnnualRate{0.1, {}, {}}});
    hold(wallet, eth, 5, 100);
    for (const bool has_eth : {true, false, false, true, true}) {
        advance(wallet, has_eth ? std::vector<SymbolBar>{{btc, flat(1)}, {eth, flat(100)}}
                                : std::vector<SymbolBar>{{btc, flat(1)}});
        ASSERT_TRUE(wallet.restore_state(*parse_json(wallet.snapshot_state().write())));
    }
    EXPECT_NEAR(wallet.funds(), 500 - 5 * 0.5, 1e-9);
}

TEST(Interest, IsChargedOnBorrowedCash) {
    constexpr std::int64_t day = 86'400'000;
    const double daily = 1000 * 0.1 * 86'400 / 3.15576e7;
    PaperWallet wallet = wallet_with(1000, {.leverage = 2, .margin_rate = 0.1, .bar_year_fraction = 0.01});
    hold(wallet, btc, 20, 100);
    const auto charged = [&](std::optional<std::int64_t> time) {
        const double before = wallet.funds();
        if (time) wallet.observe(btc, {{}, {}, Timestamp{*time}});
        wallet.adjust_funds(-1000 - before);
        wallet.update(btc, flat(100));
        return -1000 - wallet.funds();
    };
    EXPECT_NEAR(charged(day), 1, 1e-9) << "the settings tell how long a bar is until two times do";
    EXPECT_NEAR(charged(2 * day), daily, 1e-9);
    EXPECT_NEAR(charged({}), 1, 1e-9);
    EXPECT_NEAR(charged(4 * day), 2 * daily, 1e-9);
    EXPECT_NEAR(charged(4 * day), 1, 1e-9);
}

TEST(MarginCall, ClosesLongsBeforeShortsAndDropsAllOrders) {
    const struct {
        double low;  // the equity is 5 x low - 150 there, and the exposure 5 x low + 250
        const char* fills;
        std::size_t orders;
    } rows[] = {{57, "", 1}, {47, "sell 5 BTC at 90, liquidation 3; buy 5 ETH at 50, liquidation 4", 0}};
    for (const auto& row : rows) {
        PaperWallet wallet = wallet_with(1000, {.maintenance_margin = 0.25});
        hold(wallet, btc, 5, 100);
        hold(wallet, eth, -5, 50);
        wallet.adjust_funds(-650);  // leaves too little cash to buy the short back before the long is sold
        wallet.set_limit(sol, Side::buy, Size::units(1), 1);
        EXPECT_EQ(told(advance(wallet, {{eth, flat(50)}, {btc, bar(100, 100, row.low, 90)}})), row.fills);
        EXPECT_EQ(wallet.snapshot_state()["limits"].object()->size(), row.orders);
    }
}

// A low that has been survived does not come again with the bars of others.
TEST(MarginCall, ValuesWhatHasNoBarAtItsLastClose) {
    PaperWallet wallet = wallet_with(1000, {.maintenance_margin = 0.25});
    hold(wallet, btc, 5, 100);
    hold(wallet, eth, 5, 100);
    wallet.adjust_funds(-600);
    EXPECT_EQ(told(advance(wallet, {{btc, bar(100, 100, 65, 100)}, {eth, flat(100)}})), "")
        << "225 of 825 are left";
    EXPECT_EQ(told(advance(wallet, {{eth, bar(100, 100, 90, 100)}})), "") << "350 of 950, and not 175 of 775";
}

TEST(Fills, NeverLeaveTheCashWithoutANumber) {
    PaperWallet wallet = wallet_with(1000, {.leverage = 2});
    hold(wallet, btc, 1, 100);
    wallet.set_position({btc, 1e308});
    wallet.update(btc, flat(100));
    wallet.set_costs_for(btc, {.spread = FixedBpsSpread{nan}});
    wallet.close(btc);
    wallet.update(btc, flat(100));
    EXPECT_EQ(refusals(wallet),
              "BTC 1 market: the requested quantity is not a finite number; "
              "BTC 2 market: the fed price is not strictly positive");
    EXPECT_EQ(wallet.equity(), 1000);
}

TEST(Fills, NeedAPriceWhateverTheSize) {
    PaperWallet wallet(1000);
    for (const Size size : {Size::units(1), Size::funds_fraction(1), Size::value_fraction(1)}) {
        wallet.update(btc, flat(100));
        wallet.set(btc, Side::buy, size);
        wallet.update(btc, bar(nan, 100, 100, 100));
        EXPECT_NE(refusals(wallet).find("the fed price is not strictly positive"), std::string::npos);
    }
}

TEST(Fills, LeaveNoRemainderThatNobodyPaysFor) {
    PaperWallet wallet(1000);
    hold(wallet, btc, -1.9e-8, 1e10);
    wallet.set_position({btc, -0.9e-8});
    wallet.update(btc, flat(1e10));
    EXPECT_DOUBLE_EQ(wallet.funds(), 1000);
    EXPECT_TRUE(wallet.positions().empty());
}

TEST(Fills, HappenInsideTheBar) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 2, 100);
    wallet.close(btc);
    EXPECT_EQ(told(wallet.update(btc, bar(100, nan, nan, 100))), "sell 2 BTC at 100, market 1");
    wallet.update(btc, flat(100));
    wallet.set(btc, Side::buy, Size::units(1));
    wallet.update(btc, bar(100, 98, 97, 98));
    EXPECT_EQ(refusals(wallet), "BTC 2 market: the fill price is outside the current candle's range");
}

TEST(Advance, TakesTheLastOfASymbolsBars) {
    PaperWallet wallet(1000);
    hold(wallet, btc, 2, 100);
    wallet.set_costs_for(btc, {.carry = FundingRate{}});
    wallet.set(btc, Side::buy, Size::units(3));
    EXPECT_EQ(told(advance(wallet, {{btc, flat(100)}, {btc, flat(110)}})), "buy 1 BTC at 110, market 1");
    EXPECT_EQ(wallet.carry_coverage()->wanted, 1);
}

TEST(Advance, AllocatesNothingWithoutFills) {
    PaperWallet wallet = wallet_with(1e6, {.maintenance_margin = 0.1});
    std::vector<SymbolBar> bars;
    for (int i = 0; i < 100; ++i) {
        const Symbol symbol(std::to_string(i));
        wallet.set_costs_for(symbol, {.carry = FundingRate{}});
        hold(wallet, symbol, 1, 100);
        wallet.set_stop(symbol, 90, Size::units(1));
        wallet.set_limit(symbol, Side::buy, Size::units(2), 90);
        bars.push_back({symbol, flat(100)});
    }
    const Atom atom = funding(0.001, 1);
    const auto feed = [&] {
        for (const SymbolBar& bar : bars) wallet.observe(bar.symbol, atom);
        wallet.advance(bars);
        return wallet.equity();
    };
    feed();
    const std::size_t before = allocations();
    for (int i = 0; i < 10; ++i) feed();
    EXPECT_EQ(allocations(), before);
}

}  // namespace
}  // namespace torvex
