#include "strategies/sizing.h"

#include "rules.h"

namespace torvex {
namespace {

// A trade of one unit that leaves the book with so much more than it had.
void trade(Joint<Book>& book, double gain) {
    book->apply(filled(btc, 1, 100));
    book->apply(filled(btc, -1, 100 + gain));
    book->update(btc, flat(100));
}
const Snapshot no_bar;

TEST(FractionalKelly, FollowsTheReturnsOfTrades) {
    Joint book(Book(1000));
    const Chain<Snapshot, double> fresh = *fractional_kelly(book, 3, 0.5, 0.1);
    Chain<Snapshot, double> size = fresh;
    EXPECT_EQ(size->value(), 0.1);
    for (const double gain : {100.0, -55.0}) {
        trade(book, gain);
        EXPECT_EQ(size->update(no_bar), 0.1);
    }
    trade(book, 104.5);
    EXPECT_NEAR(*size->update(no_bar), 5.0, 1e-9);  // returns of 0.1, -0.05 and 0.1
    book->update(btc, flat(100));
    EXPECT_NEAR(*size->update(no_bar), 5.0, 1e-9) << "held until the next trade";

    Chain<Snapshot, double> resumed = fresh;
    ASSERT_TRUE(resumed->load_state(*parse_json(size->save_state().write())));
    EXPECT_EQ(resumed->value(), size->value()) << "what is resized between two bars needs it";
    EXPECT_EQ(resumed->update(no_bar), size->update(no_bar));
    for (int i = 0; i < 3; ++i) {
        trade(book, -100);
        size->update(no_bar);
    }
    EXPECT_EQ(size->value(), 0.0) << "nothing on what loses";
    size->reset();
    EXPECT_EQ(size->value(), 0.1);
}

// A take-profit makes such trades, whose variance is one of roundings and costs.
TEST(FractionalKelly, KnowsNoRiskOfEqualGains) {
    for (const auto& [share, expected] : {std::pair{0.1, 0.3}, {0.0, 0.3}, {-0.1, 0.0}}) {
        Joint book(Book(1000));
        const Chain<Snapshot, double> size = *fractional_kelly(book, 3, 0.5, 0.3);
        for (int i = 0; i < 9; ++i) {
            trade(book, share * std::pow(0.999, i) * book->equity());
            size->update(no_bar);
        }
        EXPECT_EQ(size->value(), expected) << share;
    }
}

TEST(DrawdownThrottle, ClosesWithTheLoss) {
    Joint book(Book(100));
    const auto throttle = *drawdown_throttle(book, 0.2);
    for (const auto& [equity, share] : {std::pair{100.0, 1.0}, {90.0, 0.5}, {75.0, 0.0}, {120.0, 1.0}}) {
        book->mark_equity(equity);
        EXPECT_NEAR(*throttle->update(no_bar), share, 1e-12) << equity;
    }
    EXPECT_EQ(throttle->save_state(), Json());
}

TEST(EquityVolTarget, DividesByTheVolatilityOfTheStrategy) {
    Joint book(Book(100));
    const auto size = *equity_vol_target(book, 0.2, 2, 4.0, 0.3);
    // The first bar has no return. Where nothing moves there is no volatility to divide by, rounding or not.
    const std::pair<double, double> bars[] = {{100, 0.3}, {110, 0.3}, {99, 1.0},
                                              {99, 2.0},  {99, 0.3},  {99 + 1e-12, 0.3}};
    for (const auto& [equity, expected] : bars) {
        book->mark_equity(equity);
        EXPECT_NEAR(*size->update(no_bar), expected, 1e-9) << equity;
    }
}

TEST(SizingByTheBook, RefusesWhatMakesNoSense) {
    const Joint<Book> book;
    const struct {
        Result<Chain<Snapshot, double>> size;
        const char* refusal;
    } cases[] = {
        {fractional_kelly(book, 1, 0.0, 0.1), "kelly_fraction must be > 0"},
        {fractional_kelly(book, 1, 0.5, 0.1), "window must be >= 2 (variance needs 2+ samples)"},
        {drawdown_throttle(book, nan), "max_drawdown must be > 0"},
        {equity_vol_target(book, 0.0, 2, 0.0, 0.1), "target_annualized_vol must be > 0"},
        {equity_vol_target(book, 0.2, 2, 0.0, 0.1), "bars_per_year must be > 0"},
    };
    for (const auto& [size, refusal] : cases) EXPECT_EQ(size.error().text(), refusal);

    const auto size = *fractional_kelly(book, 2, 0.5, 0.1), other = *fractional_kelly(book, 2, 0.25, 0.1),
               reseeded = *fractional_kelly(book, 2, 0.5, 0.2);
    const auto changed = [](const char* field, const char* saved, const char* configured) {
        return fill(
            "field `{}`: state was saved with {} but this run is configured with {} — resuming continues the "
            "same strategy, so the document must not have changed",
            field, saved, configured);
    };
    EXPECT_EQ(size->load_state(other->save_state()).error().text(),
              "field `source` > " + changed("kelly_fraction", "0.25", "0.5"));
    EXPECT_EQ(size->load_state(reseeded->save_state()).error().text(), changed("seed", "0.2", "0.1"));
}

}  // namespace
}  // namespace torvex
