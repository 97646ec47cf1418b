// One bar whose numbers are not finite costs the bars that it reaches, and not the run.
#include <random>

#include "dice.h"
#include "indicators/adx.h"
#include "indicators/makers.h"
#include "indicators/mfi.h"
#include "indicators/range_volatility.h"
#include "indicators/sar.h"
#include "indicators/volume_lines.h"
#include "indicators/vwap.h"
#include "sample_bars.h"

namespace torvex {
namespace {

// Spoils the fifth bar: windows of three are full by then, and enough sample bars follow to see
// the bad one leave them again.
constexpr std::size_t kBad = 4;

// One indicator and the price or volume that spoils it. `reach` counts from the bad bar itself, so
// 1 means that bar alone and 0 means that even the bad bar must read a finite number.
struct BadBarRow {
    const char* name;
    Chain<Candle, double> chain;
    double Candle::*bad;
    std::size_t reach;  // how many bars read no finite number
    bool is_window;     // reads what it would have read without the bad bar, once that is out of reach
};

// The rows with `is_window` hold three bars, so a bad bar 4 spoils bars 4, 5 and 6, and bar 7 has
// to agree with the undisturbed run. The others carry their past along, so the bad bar may shift
// their later readings, which only have to be finite.
const BadBarRow rows[] = {
    {"atr", over(make::atr(2), each_bar()), &Candle::low, 1, false},
    {"dmi", line(0, over(Dmi(2), each_bar())), &Candle::low, 1, false},
    {"adx", line(2, over(make::adx(2), each_bar())), &Candle::low, 1, false},
    {"sar", over(*Sar::with(0.02, 0.2), each_bar()), &Candle::low, 0, false},
    {"parkinson", over(Parkinson(3), each_bar()), &Candle::low, 3, true},
    {"garman_klass", over(GarmanKlass(3), each_bar()), &Candle::open, 3, true},
    {"rogers_satchell", over(RogersSatchell(3), each_bar()), &Candle::close, 3, true},
    {"vwap", over(Vwap(3), each_bar()), &Candle::volume, 3, true},
    {"mfi", over(Mfi(3), each_bar()), &Candle::volume, 3, true},
    {"obv", over(Obv{}, each_bar()), &Candle::volume, 1, false},
    {"ad", over(Ad{}, each_bar()), &Candle::volume, 1, false},
};

class BadBar : public testing::TestWithParam<BadBarRow> {};

// Only a window comes to read what it would have read without the bad bar.
double distance(double output, double undisturbed, bool is_window) {
    // Without a window, `output - output` is a test of finiteness: it is 0 for a finite number and
    // NaN for NaN or an infinity, and EXPECT_NEAR fails on NaN.
    return is_window ? output - undisturbed : output - output;
}

// Runs three copies of a chain side by side: one that sees the sample bars as they are, one that
// sees the bad bar, and one that sees the bad bar too but takes over the second's state after each
// bar. The copies must not share state, or they would advance each other.
TEST_P(BadBar, CostsTheBarsItReaches) {
    const auto& [name, built, bad, reach, is_window] = GetParam();
    for (const double number : {none, -infinity}) {
        Chain<Candle, double> undisturbed = built, disturbed = built, resumed = built;
        for (std::size_t i = 0; i < sample_bars.size(); ++i) {
            Candle bar = sample_bars[i];
            // The undisturbed chain has to read the bar before the next line spoils it.
            const double expected = undisturbed->update(bar).value_or(0.0);
            if (i == kBad) bar.*bad = number;
            // A chain that gives nothing counts as 0.0, which is finite. Within the reach it
            // therefore has to give a number that is not finite, and giving no value would fail.
            const double output = disturbed->update(bar).value_or(0.0);
            const double again = resumed->update(bar).value_or(0.0);
            // With a reach of 0 this range is empty, and the bad bar is held to the second branch
            // as well.
            if (i >= kBad && i < kBad + reach) {
                // The negated "or" demands that both outputs are not finite, the resumed one
                // included.
                EXPECT_FALSE(std::isfinite(output) || std::isfinite(again)) << number << " on bar " << i;
            } else {
                EXPECT_NEAR(distance(output, expected, is_window), 0.0, 1e-9) << number << " on bar " << i;
                EXPECT_NEAR(distance(again, expected, is_window), 0.0, 1e-9) << number << " on bar " << i;
            }
            // Loading after each bar, the bad one included, makes every following bar a resumed
            // one, so a bad number has to leave a restored window at the same time as the one that
            // was saved.
            const Status loaded = resumed->load_state(disturbed->save_state());
            ASSERT_TRUE(loaded) << loaded.error().text();
        }
    }
}
// GoogleTest builds test names from these, so row names must be unique and hold no spaces.
INSTANTIATE_TEST_SUITE_P(Indicators, BadBar, testing::ValuesIn(rows),
                         [](const auto& info) { return std::string(info.param.name); });

// Every indicator that keeps a running sum of what its window holds.
constexpr std::size_t kPeriod = 5;
// Chains in their starting state; the tests copy them before use, so one list serves many runs.
// Names with spaces do here, because they appear only in failure messages.
std::vector<std::pair<const char*, Chain<Candle, double>>> running_sums() {
    const Chain<Candle, double> close = each(BarField::close), volume = each(BarField::volume);
    return {
        {"sma", over(make::sma(kPeriod), close)},
        {"wma", over(make::wma(kPeriod), close)},
        {"hma", over(make::hma(kPeriod), close)},
        {"sma of volumes", over(make::sma(kPeriod), volume)},
        {"zscore", over(make::zscore(kPeriod), close)},
        {"cci", over(make::cci(kPeriod), close)},
        {"bollinger", line(0, over(make::bollinger(kPeriod, 2.0), close))},
        {"linreg", line(2, over(make::linreg(kPeriod), close))},
        {"covariance", over(make::covariance(kPeriod), close, volume)},
        {"beta", over(make::beta(kPeriod), close, volume)},
        {"parkinson", over(make::parkinson(kPeriod), each_bar())},
        {"vwap", over(make::vwap(kPeriod), each_bar())},
        {"mfi", over(make::mfi(kPeriod), each_bar())},
    };
}

// Prices and volumes that stand for "missing", or are simply wrong, leave the running sums with the window.
TEST(RunningSums, KeepNoTraceOfAnAbsurdBar) {
    // Compares a series with a copy of it that has five absurd bars, and demands the same readings
    // once those bars are well behind.
    constexpr std::size_t kBars = 200;
    const auto rows = running_sums();
    // The standard fixes what mt19937_64 gives for a seed, and a plain modulo keeps the bars the
    // same on each platform, which the standard's distributions do not promise.
    std::mt19937_64 random(1);
    const auto one_of = [&](std::initializer_list<double> values) {
        return values.begin()[random() % values.size()];
    };
    for (int run = 0; run < 100; ++run) {
        std::vector<Candle> bars(kBars);
        for (Candle& bar : bars) {
            const double price = 100.0 + static_cast<double>(random() % 1000) / 100.0;
            // Zero is among the volumes, so that windows with little or no volume come up as well.
            bar = {price, price + 1.0, price - 1.0, price, one_of({0.0, 7.0, 12.5})};
        }
        std::vector<Candle> disturbed = bars;
        // Bars 20 to 24 fill one whole window. Odd runs spoil the close and even runs the volume;
        // the other fields keep their ordinary values.
        for (std::size_t i = 20; i < 20 + kPeriod; ++i) {
            disturbed[i].*(run % 2 ? &Candle::close : &Candle::volume) =
                one_of({1e4, 1e9, 1e17, 1e100, std::numeric_limits<double>::max()});
        }
        // After one ordinary bar, 0 to 6 flat bars without volume follow from bar 26. Five or six
        // of them fill a whole window, where the true spread is zero and any remainder in a sum
        // would show.
        std::ranges::fill(std::span(disturbed).subspan(26, run % 7), Candle{100.0, 100.0, 100.0, 100.0, 0.0});
        // The undisturbed series gets the same flat bars, so the two differ in bars 20 to 24 only.
        std::ranges::copy_n(disturbed.begin() + 26, run % 7, bars.begin() + 26);
        for (const auto& [name, built] : rows) {
            Chain<Candle, double> clean = built, chain = built;
            for (std::size_t i = 0; i < kBars; ++i) {
                const MaybeReal expected = clean->update(bars[i]), found = chain->update(disturbed[i]);
                // Comparing starts at bar 40, three windows after the last absurd bar at 24, which
                // leaves room for indicators that run one window over another.
                if (i < 20 + 4 * kPeriod) continue;
                // Checked by itself, because `value_or(0.0)` below would let a lack of value pass
                // for a reading near zero.
                ASSERT_EQ(found.has_value(), expected.has_value()) << name << " in run " << run;
                ASSERT_NEAR(found.value_or(0.0), expected.value_or(0.0), 1e-6) << name << " in run " << run;
            }
        }
    }
}

// A state that is saved while a number is missing goes on to the last bit, too.
TEST(RunningSums, GoOnWhereverTheyAreCut) {
    // The dice are not reset between indicators, so each one gets different bars, though the same
    // ones whenever the test runs.
    Dice dice(3);
    for (const auto& [name, built] : running_sums()) {
        Chain<Candle, double> whole = built, cut = built;
        for (int i = 0; i < 500; ++i) {
            const double price = dice.real(90, 110);
            Candle bar{price, price + 1.0, price - 1.0, price, dice.real(0, 1)};
            if (dice.one_in(10)) bar.*(dice.one_in(2) ? &Candle::close : &Candle::volume) = none;
            const MaybeReal expected = whole->update(bar), found = cut->update(bar);
            // Compared as text, since a NaN is unequal to itself but is written the same.
            ASSERT_EQ(plain(found.value_or(0.0)), plain(expected.value_or(0.0))) << name << " on bar " << i;
            const Json state = cut->save_state();
            ASSERT_EQ(state.write(), whole->save_state().write()) << name << " on bar " << i;
            // Starting again from the unused chain leaves the saved state as the only way for the
            // past to reach the next bar.
            cut = built;
            ASSERT_TRUE(cut->load_state(state));
        }
    }
}

// A coin loses all but a millionth of its price, little by little, and so does its volume. What its indicators then read is
// what they read of the last bars alone.
TEST(RunningSums, ForgetHowLargeTheyWere) {
    // The fall begins after bar 20,000, when the sums have long run at the old size, and leaves
    // thousands of bars at the new one.
    constexpr std::size_t kBars = 30'000, kFall = 20'000;
    for (const double a_bar : {0.5, 0.9, 0.99}) {
        Dice dice(7);
        std::vector<Candle> bars;
        double price = 80.0, size = 1.0;
        for (std::size_t i = 0; i < kBars; ++i) {
            price *= 1.0 + dice.real(-1e-3, 1e-3);
            // The factor sets how fast the fall is: with 0.5 it takes 20 bars, as 0.5 to the 20th
            // is about 9.5e-7, and with 0.99 about 1,375.
            if (i > kFall && size > 1e-6) price *= a_bar, size *= a_bar;
            bars.push_back({price, price * 1.001, price * 0.999, price, dice.real(1.0, 100.0) * size});
        }
        for (const auto& [name, built] : running_sums()) {
            Chain<Candle, double> chain = built, resumed = built;
            for (std::size_t i = 0; i < kBars; ++i) {
                const double found = chain->update(bars[i]).value_or(0.0);
                // Saved on the last bar before the fall, so the resumed chain goes through the
                // whole fall by itself and must still agree exactly.
                if (i == kFall) (void)resumed->load_state(chain->save_state());
                // Up to the cut the resumed chain is not run, and the comparison below holds
                // trivially.
                const double again = i > kFall ? resumed->update(bars[i]).value_or(0.0) : found;
                ASSERT_EQ(again, found) << name << " on bar " << i;
                if (i < kBars - 100) continue;
                Chain<Candle, double> anew = built;
                // Fifteen bars, three windows, are enough to fill a new chain before it reads bar
                // `i`.
                for (std::size_t last = i - 3 * kPeriod; last < i; ++last) anew->update(bars[last]);
                const double expected = anew->update(bars[i]).value_or(0.0);
                // The tolerance is relative because readings may have shrunk a millionfold; a
                // fixed one could exceed the reading itself.
                ASSERT_NEAR(found, expected, 1e-5 * std::fabs(expected)) << name << " after falls by " << a_bar;
            }
        }
    }
}

// Totals and prices that are not finite have been saved as null.
TEST(SavedAsNull, StartsAfresh) {
    // In the second state only `ep` is null and the other fields are usable, yet the chain has to
    // read as if nothing had been loaded.
    const struct {
        Chain<Candle, double> chain;
        const char* state;
    } rows[] = {
        {over(Ad{}, each_bar()), R"({"cumulative":null})"},
        {over(*Sar::with(0.5, 1.0), each_bar()),
         R"({"step":0.5,"max":1.0,"bars":2,"is_long":true,"af":0.5,"ep":null,"sar":9,"prev_high":9,"prev_low":9})"},
    };
    for (const auto& [fresh, state] : rows) {
        // The copy has to be taken before `fresh` reads its first bar below.
        Chain<Candle, double> resumed = fresh;
        ASSERT_TRUE(resumed->load_state(*parse_json(state)));
        for (const Candle& bar : sample_bars) EXPECT_EQ(resumed->update(bar), fresh->update(bar)) << state;
    }
}

}  // namespace
}  // namespace torvex
