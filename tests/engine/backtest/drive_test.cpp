#include "strategies/rules.h"

namespace torvex {
namespace {

// Says once what they have traded, and nothing else.
struct Quiet final : PositionOwners {
    Attribution attribution;
    SymbolTable<OwnersTarget> targets;

    void on_charges(const HoldingCharges&) override {}
    const SymbolTable<OwnersTarget>& targets_at_open(const BarsAhead&, Wallet&) override { return targets; }
    std::span<GuardedHolding> guarded_holdings() override { return {}; }
    std::vector<Rejection> take_rejections() override { return {}; }
    Attribution take_attribution() override { return attribution; }
    void close_out(bool) override {}
};

// Does on each bar as it is told, and writes down what it hears.
class Diary final : public Strategy {
public:
    using Trade = std::function<void(Wallet& account, std::size_t bar)>;
    explicit Diary(Trade trade = {}) : trade_(std::move(trade)) {}

    std::string text;
    bool ready = true;
    std::optional<Quiet> children;

    bool update(const BarsAhead&) override {
        text += fill("|{}", bar_++);
        return true;
    }
    void trade(Wallet& account) override {
        text += " trade";
        if (trade_) trade_(account, bar_ - 1);
    }
    bool is_ready() const override { return ready; }
    void on_fill(const Fill& fill) override { text += " filled " + std::to_string(fill.id.number); }
    void on_reject(const Rejection& rejection) override {
        text += " refused " + std::to_string(rejection.id.number);
    }
    PositionOwners* owners() override { return children ? &*children : nullptr; }

    std::vector<Units> owned_positions() const override { return {}; }
    void force_rebalance(const std::vector<Symbol>* held_out) override {
        if (!held_out) return;
        text += " rebalance";
        for (const Symbol& symbol : *held_out) text += " but " + symbol.str();
    }
    void reset() override {}
    Json save_state() const override { return {}; }
    Status load_state(const Json&) override { return {}; }
    std::unique_ptr<Strategy> copy() const override { return std::make_unique<Diary>(*this); }
    Shape shape() const override { return {}; }

private:
    Trade trade_;
    std::size_t bar_ = 0;
};

// "2: ETH 1", the bar, the symbol and the order.
std::string refused(const RunReport& report) {
    std::vector<std::string> lines;
    for (const auto& [bar, rejection] : report.rejections) {
        lines.push_back(fill("{}: {} {}", bar, rejection.symbol.str(), rejection.id.number));
    }
    return joined(lines, "; ");
}

TEST(Drive, FillsOrdersOnTheNextBar) {
    Diary strategy([](Wallet& account, std::size_t bar) {
        if (bar == 0) account.set(btc, Side::buy, Size::value_fraction(1.0));
        if (bar == 1) account.set(eth, Side::buy, Size::units(1));
        if (bar == 2) account.close(btc);
    });
    PaperWallet account(1000);
    const RunReport report = run(strategy, bars_of(btc, {100, 50, 60, 70}), account);
    EXPECT_EQ(strategy.text, "|0 trade filled 0|1 trade refused 1|2 trade filled 2|3 trade");
    EXPECT_EQ(told(report), "1: buy 20 BTC at 50, market 0; 3: sell 20 BTC at 70, market 2");
    EXPECT_EQ(refused(report), "1: ETH 1");
    EXPECT_EQ(report.initial_equity, 1000);
    EXPECT_EQ(report.equity_curve, (std::vector<double>{1000, 1000, 1200, 1400}));
    EXPECT_FALSE(report.ruin_bar);
}

TEST(Drive, TradesOnlyWhenReady) {
    Diary strategy;
    strategy.ready = false;
    PaperWallet account(1000);
    run(strategy, bars_of(btc, {100, 50}), account);
    EXPECT_EQ(strategy.text, "|0|1");
}

TEST(Drive, GivesAnEmptyReportForNoBars) {
    Diary strategy;
    PaperWallet account(1000);
    const RunReport report = run(strategy, {}, account);
    EXPECT_EQ(report.initial_equity, 1000);
    EXPECT_TRUE(report.equity_curve.empty());
}

// A short position that costs more than the account has. The rest of the run is nothing, for its parts as well.
TEST(Drive, EndsTradingWithRuin) {
    Diary strategy([](Wallet& account, std::size_t bar) {
        if (bar == 0) account.set(btc, Side::sell, Size::value_fraction(1.0));
        if (bar == 2) account.set_limit(btc, Side::buy, Size::units(1), 1);
    });
    strategy.children.emplace().attribution = {{"a", "b"}, {}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}};
    PaperWallet account(1000);
    const RunReport report = run(strategy, bars_of(btc, {100, 100, 150, 200, 1}), account);
    EXPECT_EQ(strategy.text, "|0 trade filled 0|1 trade|2 trade|3 trade filled 2|4");
    EXPECT_EQ(told(report), "1: sell 10 BTC at 100, market 0; 3: buy 10 BTC at 200, market 2");
    EXPECT_EQ(report.ruin_bar, 3u);
    EXPECT_EQ(report.equity_curve, (std::vector<double>{1000, 1000, 500, 0, 0}));
    EXPECT_EQ(report.attribution->equity, (std::vector<double>{1, 2, 3, 4, 5, 6, 0, 0, 0, 0}));
    EXPECT_TRUE(account.positions().empty());
}

// What a run is asked for at its end fills at the last close, but for a rebalance, which is the strategy's own.
TEST(Drive, EndsAsItIsAsked) {
    Diary strategy([](Wallet& account, std::size_t bar) {
        if (bar == 0) account.set(btc, Side::buy, Size::units(4));
    });
    PaperWallet account(1000);
    std::vector<Snapshot> bars = bars_of(btc, {100, 100, 50});
    for (Snapshot& bar : bars) bar.push(eth, {}, {flat(10), {}, {}});
    SnapshotSource source(bars);
    const Closeout closeout{.rebalances = true, .targets = {{eth, 3}, {btc, 1}, {sol, 1}}};
    const RunReport report = drive(strategy, source, account, {.closeout = closeout});
    EXPECT_EQ(
        strategy.text,
        "|0 trade filled 0|1 trade|2 rebalance but BTC but ETH but SOL trade filled 1 filled 2 refused 3");
    EXPECT_EQ(told(report),
              "1: buy 4 BTC at 100, market 0; 2: sell 3 BTC at 50, market 1; 2: buy 3 ETH at 10, market 2");
    EXPECT_EQ(refused(report), "2: SOL 3");
    EXPECT_EQ(report.equity_curve, (std::vector<double>{1000, 1000, 800}));

    SnapshotSource nothing({});
    const RunReport flat = drive(strategy, nothing, account, {.closeout = {.flattens = true}});
    EXPECT_EQ(told(flat), "0: sell 3 ETH at 10, market 4; 0: sell 1 BTC at 50, market 5");
    EXPECT_TRUE(flat.equity_curve.empty());
}

TEST(Drive, RebalancesAtOnceBetweenTwoBars) {
    PaperWallet account(1000);
    account.update(btc, flat(100));
    Diary strategy([](Wallet& account, std::size_t) { account.set(btc, Side::buy, Size::units(4)); });
    SnapshotSource nothing({});
    const RunReport report = drive(strategy, nothing, account, {.closeout = {.rebalances = true}});
    EXPECT_EQ(strategy.text, " rebalance trade filled 0");
    EXPECT_EQ(told(report), "0: buy 4 BTC at 100, market 0");
}

// A warm-up submits nothing, and an account that is worth nothing meanwhile is left as it is.
TEST(Drive, TakesBarsInWithoutTrading) {
    Diary strategy;
    PaperWallet account(1000);
    hold(account, btc, -10, 100);
    const std::vector<Snapshot> bars = bars_of(btc, {100, 300, 150});
    SnapshotSource source(bars);
    const RunReport report = drive(strategy, source, account, {.trades = false});
    EXPECT_EQ(strategy.text, "|0|1|2");
    EXPECT_EQ(report.equity_curve, (std::vector<double>{1000, -1000, 500}));
}

// The account sees the first bar of each symbol, and none that has no symbol.
TEST(Drive, FeedsOneBarOfEachSymbol) {
    const StreamId daily("1d"), hourly("1h"), funding("funding");
    Snapshot bar;
    bar.push({}, {}, {flat(1), {}, {}});
    bar.push(btc, funding, {});
    bar.push(btc, daily, {flat(100), {}, {}});
    bar.push(eth, {}, {flat(50), {}, {}});
    bar.push(btc, hourly, {flat(200), {}, {}});
    Diary strategy;
    PaperWallet account(1000);
    run(strategy, {&bar, 1}, account);
    EXPECT_EQ(account.price(btc), 200) << "the finest cadence";
    EXPECT_EQ(account.price(eth), 50);
    EXPECT_FALSE(account.price(Symbol("")));
}

}  // namespace
}  // namespace torvex
