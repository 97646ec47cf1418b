#include <gtest/gtest.h>

#include "reals.h"
#include "wallet/costs/trading_costs.h"

namespace torvex {
namespace {

std::shared_ptr<const CommissionModel> shared(CommissionModel model) {
    return std::make_shared<const CommissionModel>(std::move(model));
}

TEST(Commission, IsChargedForEachFill) {
    const CommissionModel larger =
        MaxCommission{shared(PercentageCommission{0.001}), shared(FixedCommission{5})};
    const struct {
        const char* name;
        CommissionModel model;
        double notional, units, charged;
    } rows[] = {
        {"none", {}, 60'000, 2, 0},
        {"fixed", FixedCommission{3}, 60'000, 2, 3},
        {"percentage", PercentageCommission{0.001}, 60'000, 2, 60},
        {"per unit", PerUnitCommission{0.5}, 60'000, 2, 1},
        {"negative", PercentageCommission{-0.001}, 60'000, 2, 0},
        {"not a number", FixedCommission{nan}, 60'000, 2, 0},
        {"composite", CompositeCommission{{FixedCommission{1}, PercentageCommission{0.001}}}, 10'000, 1, 11},
        {"empty composite", CompositeCommission{}, 10'000, 1, 0},
        {"max, small fill", larger, 1'000, 1, 5},
        {"max, large fill", larger, 20'000, 1, 20},
    };
    for (const auto& row : rows) {
        EXPECT_DOUBLE_EQ(row.model.commission(row.notional, row.units), row.charged) << row.name;
    }
}

TEST(Spread, IsHalvedAndNeverNegative) {
    EXPECT_EQ(SpreadModel().half_spread(50'000), 0);
    EXPECT_DOUBLE_EQ(SpreadModel(FixedBpsSpread{10}).half_spread(50'000), 25);
    EXPECT_DOUBLE_EQ(SpreadModel(FixedBpsSpread{-10}).half_spread(50'000), 25);
    EXPECT_EQ(SpreadModel(FixedAbsoluteSpread{3}).half_spread(50'000), 1.5);
}

TEST(Slippage, MovesThePriceAgainstTheTrader) {
    const SlippageModel bps = FixedBpsSlippage{10, 2.0}, volume = VolumeParticipationSlippage{0.1, 0.5, 2.0};
    const struct {
        const char* name;
        SlippageModel model;
        Side side;
        OrderKind kind;
        double volume, price;
    } rows[] = {
        {"none", {}, Side::buy, OrderKind::market, 100, 200},
        {"market buy", bps, Side::buy, OrderKind::market, 100, 200.2},
        {"market sell", bps, Side::sell, OrderKind::market, 100, 199.8},
        {"stop", bps, Side::sell, OrderKind::stop, 100, 199.6},
        {"take-profit", bps, Side::buy, OrderKind::take_profit, 100, 200.4},
        {"liquidation", bps, Side::sell, OrderKind::liquidation, 100, 199.6},
        {"limit", bps, Side::buy, OrderKind::limit, 100, 200},
        {"negative multiplier", FixedBpsSlippage{10, -1.0}, Side::sell, OrderKind::stop, 100, 200},
        {"multiplier left out", FixedBpsSlippage{10, {}}, Side::sell, OrderKind::stop, 100, 199.7},
        {"a quarter of the volume", volume, Side::buy, OrderKind::market, 100, 210},
        {"no volume", volume, Side::buy, OrderKind::market, 0, 200},
        {"a coefficient that would pay", VolumeParticipationSlippage{-0.1, 0.5, 2.0}, Side::buy,
         OrderKind::market, 100, 200},
        {"exponent left out", VolumeParticipationSlippage{0.1, {}, {}}, Side::sell, OrderKind::market, 100,
         190},
        {"impact without bound", VolumeParticipationSlippage{infinity, 1.0, 1.0}, Side::buy, OrderKind::market,
         100, 200},
    };
    for (const auto& row : rows) {
        const Candle bar{200, 200, 200, 200, row.volume};
        EXPECT_DOUBLE_EQ(row.model.adjust(200, 25, row.side, row.kind, bar), row.price) << row.name;
    }
}

TEST(Carry, ChargesWhatIsHeld) {
    const CarryModel funding = FundingRate{}, annual = AnnualRate{{}, 0.05, 0.10},
                     both = CompositeCarry{{}, {0.05, {}, {}}};
    const double day = 1.0 / 365;
    const struct {
        const char* name;
        CarryModel model;
        CarryInputs held;
        double charged;
    } rows[] = {
        {"none", {}, {day, 0.0001, 2, 30'000}, 0},
        {"a long pays funding", funding, {day, 0.0001, 2, 30'000}, 6},
        {"a short receives it", funding, {day, 0.0001, -2, 30'000}, -6},
        {"no sample", funding, {day, {}, 2, 30'000}, 0},
        {"long rate", annual, {day, {}, 1, 3'650}, 0.5},
        {"short rate", annual, {day, {}, -1, 3'650}, 1},
        {"no cadence", annual, {{}, {}, 1, 3'650}, 0},
        {"common rate", AnnualRate{0.05, {}, {}}, {day, {}, -1, 3'650}, 0.5},
        {"own rate before the common one", AnnualRate{0.05, 0.1, {}}, {day, {}, 1, 3'650}, 1},
        {"nobody earns a yearly rate", AnnualRate{0.05, {}, -0.01}, {day, {}, -1, 3'650}, 0},
        {"both", both, {day, 0.001, 1, 3'650}, 4.15},
        {"both without a sample", both, {day, {}, 1, 3'650}, 0.5},
        {"both without a cadence", both, {{}, 0.001, 1, 3'650}, 3.65},
    };
    for (const auto& row : rows) EXPECT_DOUBLE_EQ(row.model.carry(row.held), row.charged) << row.name;
}

TEST(Carry, NamesTheColumnThatItSamples) {
    EXPECT_EQ(CarryModel().column(), std::nullopt);
    EXPECT_EQ(CarryModel(AnnualRate{}).column(), std::nullopt);
    EXPECT_EQ(CarryModel(FundingRate{}).column(), "funding_rate");
    EXPECT_EQ(CarryModel(CompositeCarry{{"okx_funding"}, {}}).column(), "okx_funding");
}

}  // namespace
}  // namespace torvex
