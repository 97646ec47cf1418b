// What strategies of every shape promise, over long runs on a random market.
#include <set>

#include "allocations.h"
#include "shapes.h"

namespace torvex {
namespace {

class EveryShape : public testing::TestWithParam<ShapeRow> {
protected:
    static constexpr double funds = 10'000;
    static constexpr std::size_t kBars = 3'000;
    const std::vector<Snapshot> bars = market(5, kBars);
};
INSTANTIATE_TEST_SUITE_P(Strategies, EveryShape, testing::ValuesIn(shapes),
                         [](const auto& row) { return std::string(row.param.name); });

// Gives the bars of a run, and looks at what each has left before the next.
class Watched final : public BarSource {
public:
    Watched(std::span<const Snapshot> bars, std::function<void()> look) : bars_(bars), look_(std::move(look)) {}
    BarsAhead next() override {
        look_();
        return bars_.next();
    }
    std::size_t size() const override { return bars_.size(); }

private:
    SnapshotSource bars_;
    std::function<void()> look_;
};

// Without costs, a strategy's own books are those of the account.
TEST_P(EveryShape, AgreesWithItsAccountAfterEveryBar) {
    for (const std::uint64_t seed : {1, 2, 3}) {
        const auto [strategy, book, positions] = GetParam().build(funds);
        PaperWallet account(funds);
        std::size_t looks = 0, held = 0;
        const std::vector<Snapshot> bars = market(seed, kBars);
        Watched source(bars, [&] {
            SCOPED_TRACE(fill("seed {}, before bar {}", seed, looks++));
            for (const auto& [symbol, position] : *positions) {
                ASSERT_NEAR(position->size, account.position(symbol).units, 1e-7) << symbol.str();
                held += position->size != 0.0;
            }
            const std::vector<Units> owned = book->owned_positions(), open = account.positions();
            ASSERT_EQ(owned.size(), open.size());
            for (std::size_t i = 0; i < owned.size(); ++i) {
                ASSERT_EQ(owned[i].symbol, open[i].symbol);
                ASSERT_NEAR(owned[i].units, open[i].units, 1e-7);
            }
            ASSERT_NEAR(book->equity(), account.equity(), 1e-6 * funds);
        });
        const RunReport report = drive(*strategy, source, account);
        EXPECT_GT(report.fills.size(), kBars / 20);
        EXPECT_GT(held, kBars / 4);
    }
}

// A bar is quiet when no order is submitted, waits for its open, or is filled or refused on it, and nothing is chosen.
TEST_P(EveryShape, AllocatesNothingOnAQuietBar) {
    const Shaped shaped = GetParam().build(funds);
    PaperWallet account(funds);
    std::vector<std::size_t> allocated;  // on each bar, after what comes before the first
    std::set<std::size_t> busy;
    std::size_t so_far = 0;
    Json state;
    Watched source(bars, [&] {
        allocated.push_back(allocations() - so_far);
        const std::size_t next_bar = allocated.size() - 1;
        const Json last = std::exchange(state, account.snapshot_state());
        if (state["next_id"] != last["next_id"]) busy.insert(next_bar - 1);
        if (!state["pending"].object()->empty()) busy.insert(next_bar);
        so_far = allocations();
    });
    const RunReport report = drive(*shaped.strategy, source, account);
    for (const auto& fill : report.fills) busy.insert(fill.bar);
    for (const auto& rejected : report.rejections) busy.insert(rejected.bar);
    const std::size_t period = GetParam().chooses_every;
    for (std::size_t bar = period; period && bar <= kBars; bar += period) busy.insert(bar - 1);
    for (std::size_t bar = 100; bar < kBars; ++bar) {
        EXPECT_TRUE(busy.contains(bar) || allocated[bar + 1] == 0) << bar;
    }
    EXPECT_LT(busy.size(), kBars * 99 / 100);
}

std::string everything_in(const RunReport& report) {
    std::string text;
    for (const auto& [bar, order] : report.fills) {
        text += fill("{} {} {} {} {} {} {}\n", bar, order.id.number, order.symbol.str(), order.signed_units(),
                     order.price, torvex::text(order.kind), order.requested_units);
    }
    for (const auto& [bar, rejection] : report.rejections) {
        text += fill("{} {} {} {}\n", bar, rejection.id.number, rejection.symbol.str(),
                     torvex::text(rejection.error));
    }
    for (const double equity : report.equity_curve) text += plain(equity) + "\n";
    return text;
}

// Saved and loaded between two bars, a run goes on to the last bit.
TEST_P(EveryShape, ContinuesFromItsSavedState) {
    const auto rest = std::span(bars).subspan(kBars / 2 + 1);
    const Shaped unbroken = GetParam().build(funds), resumed = GetParam().build(funds);
    PaperWallet account(funds), restored(funds);
    run(*unbroken.strategy, std::span(bars).first(bars.size() - rest.size()), account);

    const std::string strategy_state = unbroken.strategy->save_state().write();
    const Status loaded = resumed.strategy->load_state(*parse_json(strategy_state));
    ASSERT_TRUE(loaded) << loaded.error().text();
    ASSERT_TRUE(restored.restore_state(*parse_json(account.snapshot_state().write())));
    EXPECT_EQ(resumed.strategy->save_state().write(), strategy_state);

    const std::string expected = everything_in(run(*unbroken.strategy, rest, account));
    EXPECT_EQ(everything_in(run(*resumed.strategy, rest, restored)), expected);
    EXPECT_EQ(resumed.strategy->save_state(), unbroken.strategy->save_state());
}

// A clone goes on like the original, and neither moves the other. A reset strategy is as good as new.
TEST_P(EveryShape, SharesNothingWithItsClones) {
    const Shaped original = GetParam().build(funds);
    const std::string fresh = original.strategy->save_state().write();
    PaperWallet account(funds);
    run(*original.strategy, std::span(bars).first(500), account);
    const std::string state = original.strategy->save_state().write();

    const auto first = original.strategy->clone(), second = original.strategy->clone();
    const auto rest = std::span(bars).subspan(500, 500);
    PaperWallet first_account = account, second_account = account;
    const std::string expected = everything_in(run(*first, rest, first_account));
    EXPECT_EQ(original.strategy->save_state().write(), state);
    EXPECT_EQ(everything_in(run(*second, rest, second_account)), expected);
    EXPECT_EQ(everything_in(run(*original.strategy, rest, account)), expected);

    first->reset();
    EXPECT_EQ(first->save_state().write(), fresh);
    PaperWallet new_account(funds), other_account(funds);
    const Shaped built = GetParam().build(funds);
    EXPECT_EQ(everything_in(run(*first, bars, new_account)),
              everything_in(run(*built.strategy, bars, other_account)));
}

// Nor does the order in which a bar names its symbols change a run.
TEST_P(EveryShape, TakesTheSymbolsOfABarInAnyOrder) {
    std::vector<Snapshot> reversed;
    for (const Snapshot& snapshot : bars) {
        Snapshot& bar = reversed.emplace_back();
        const auto& entries = snapshot.entries();
        for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry)
            bar.push(entry->symbol, entry->stream, entry->atom);
    }
    PaperWallet account(funds), other_account(funds);
    EXPECT_EQ(everything_in(run(*GetParam().build(funds).strategy, reversed, other_account)),
              everything_in(run(*GetParam().build(funds).strategy, bars, account)));
}

}  // namespace
}  // namespace torvex
