#include "evaluation/run_document.h"

#include "base/parallel.h"
#include "random_documents.h"
#include "spec/document_text.h"

namespace torvex {
namespace {

const std::atomic<bool> never = false;

StrategyDocument read(std::string_view text) {
    return *StrategyDocument::read(document(text), DocumentKind::single, {});
}

// Bars of one symbol that go up and down, each on the stream that is given for it.
std::vector<Snapshot> waves(std::size_t count, auto stream) {
    std::vector<Snapshot> bars(count);
    for (std::size_t i = 0; i < count; ++i) {
        const double price = 100.0 + 10.0 * std::sin(0.1 * static_cast<double>(i));
        bars[i].push(Symbol("BTC"), StreamId(stream(i)),
                     {Candle{price, price + 1, price - 1, price, 1.0}, {}, {}});
    }
    return bars;
}
std::vector<Snapshot> hourly(std::size_t count) {
    return waves(count, [](std::size_t) { return "1h"; });
}

TEST(RunDocument, GivesTheSameReportOnEveryThread) {
    const std::vector<Snapshot> bars = hourly(500);
    const Market market(bars);
    const StrategyDocument trend = read("!ma_crossover {root: BTC, fast: 3, slow: 8}");
    const RunReport alone = *run_document(trend, market, {.cash = 1000.0}, never);
    EXPECT_GT(alone.fills.size(), 10u);

    std::vector<std::vector<double>> curves(64);
    parallel_for(curves.size(), never, [&](std::size_t i) {
        curves[i] = run_document(trend, market, {.cash = 1000.0}, never)->equity_curve;
    });
    for (const auto& curve : curves) EXPECT_EQ(curve, alone.equity_curve);
}

// Bars as a real account gives them: of each nothing is known before it comes.
class OneByOne final : public BarSource {
public:
    explicit OneByOne(std::span<const Snapshot> bars) : bars_(bars) {}
    BarsAhead next() override {
        const BarsAhead bars = bars_.next();
        return bars.empty() ? bars : bars.now();
    }
    std::size_t size() const override { return bars_.size(); }

private:
    SnapshotSource bars_;
};

// A random market with all series on each bar, so that much is known ahead.
std::vector<Snapshot> even_market(Dice& dice, std::size_t count) {
    std::vector<Snapshot> even;
    for (Snapshot& bar : random_market(dice, count)) {
        const auto is_whole = [](const Snapshot::Entry& entry) {
            return entry.atom.candle && std::isfinite(entry.atom.candle->close);
        };
        if (bar.size() < 2 || !std::ranges::all_of(bar.entries(), is_whole)) continue;
        const Timestamp time{3'600'000 * static_cast<std::int64_t>(even.size())};
        for (Snapshot::Entry& entry : bar.own_entries()) entry.atom.time = time;
        even.push_back(std::move(bar));
    }
    return even;
}

TEST(RunDocument, TradesAlikeWhateverIsKnownOfTheBarsAhead) {
    const auto told = [](const Result<RunReport>& report) {
        std::string text;
        for (const auto& [bar, fill] : report->fills) {
            text += torvex::fill("{}: {} {} at {}\n", bar, fill.id.number, fill.signed_units(), fill.price);
        }
        for (const auto& [bar, refused] : report->rejections) {
            text += torvex::fill("{}: {} refused\n", bar, refused.id.number);
        }
        for (const double equity : report->equity_curve) text += torvex::fill("{}\n", equity);
        return text;
    };
    std::size_t fills = 0;
    for (std::uint64_t seed = 0; seed < 1000; ++seed) {
        Dice dice(seed);
        const RandomDocument random = random_document(dice);
        const std::vector<Snapshot> bars = even_market(dice, 300);
        const Market market(bars);
        PaperWallet account(1000.0);
        OneByOne source(bars);
        const Result<RunReport> alone = run_document(random.document, market, account, source);
        ASSERT_TRUE(alone) << random.text << alone.error().text();
        fills += alone->fills.size();
        // The second run reads what the first has worked out.
        for (const char* run : {"first", "second"}) {
            ASSERT_EQ(told(run_document(random.document, market, {.cash = 1000.0}, never)), told(alone))
                << run << " run, seed " << seed << "\n"
                << random.text;
        }
    }
    EXPECT_GT(fills, 10'000u);
}

TEST(RunDocument, StopsInTheMiddle) {
    const std::vector<Snapshot> bars = hourly(5);
    const std::atomic<bool> stop = true;
    EXPECT_THROW(run_document(read("!buy_and_hold {root: BTC}"), Market(bars), {}, stop), Stopped);
}

TEST(RunDocument, ChargesTheCostsOfTheBarsInterval) {
    AccountSettings account{.cash = 1000.0};
    account.costs.commission.by_interval["1h"] = FixedCommission{5.0};
    const auto commission = [&](const std::vector<Snapshot>& bars) {
        return run_document(read("!buy_and_hold {root: BTC}"), Market(bars), account, never)
            ->fills.at(0)
            .fill.commission;
    };
    EXPECT_EQ(commission(hourly(9)), 5.0);
    // Bars of several intervals are charged by none.
    EXPECT_EQ(commission(waves(9, [](std::size_t i) { return i % 2 ? "1h" : "1d"; })), 0.0);
}

TEST(RunDocument, RefusesAnAccountThatCannotOpen) {
    AccountSettings account{.cash = 1000.0, .paper = {.leverage = 0.0}};
    EXPECT_EQ(account.check().error().text(), "leverage must be finite and > 0, got 0");
    const Result<RunReport> report =
        run_document(read("!buy_and_hold {root: BTC}"), Market({}), account, never);
    EXPECT_EQ(report.error().text(), "leverage must be finite and > 0, got 0");
}

}  // namespace
}  // namespace torvex
