#include "strategies/single_asset.h"

#include "backtest/drive.h"
#include "indicators/crossing.h"
#include "indicators/sma.h"
#include "runtime/leaves/bar_field.h"
#include "runtime/leaves/pick.h"
#include "wallet/paper.h"

namespace torvex {
namespace {

Source close_of(const Symbol& symbol) {
    return over(Field{BarField::close}, Chain<Snapshot, Atom>(Pick::matching({symbol, {}})));
}
Signal above(const Symbol& symbol, double level) {
    return over(GtOp(), close_of(symbol), constant_source(level));
}

std::vector<Snapshot> bars_of(const Symbol& symbol, std::initializer_list<double> closes) {
    std::vector<Snapshot> bars;
    for (const double close : closes) bars.emplace_back().push(symbol, {}, {flat(close), {}, {}});
    return bars;
}

RunReport run(Strategy& strategy, std::span<const Snapshot> bars, Wallet& account) {
    SnapshotSource source(bars);
    return drive(strategy, source, account);
}
std::string told(const RunReport& report) {
    std::vector<std::string> lines;
    for (const auto& [bar, order] : report.fills)
        lines.push_back(fill("{}: {}", bar, told(std::vector{order})));
    return joined(lines, "; ");
}

TEST(SingleAsset, TradesItsRules) {
    SingleAssetRules rules;
    rules.enter_long = above(btc, 100);
    rules.exit_long = over(LtOp(), close_of(btc), constant_source(95));
    SingleAsset strategy(btc, rules, Joint(Book(1000)));
    PaperWallet account(1000);
    const RunReport report = run(strategy, bars_of(btc, {100, 101, 100, 120, 90, 90}), account);
    EXPECT_EQ(told(report), "2: buy 10 BTC at 100, market 0; 5: sell 10 BTC at 90, market 1");
    EXPECT_EQ(report.equity_curve, (std::vector<double>{1000, 1000, 1000, 1200, 900, 900}));
}

}  // namespace
}  // namespace torvex
