// One bar whose numbers are not finite costs the bars that it reaches, and not the run.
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

constexpr std::size_t kBad = 4;

struct BadBarRow {
    const char* name;
    Chain<Candle, double> chain;
    double Candle::*bad;
    std::size_t reach;  // how many bars read no finite number
    bool is_window;     // reads what it would have read without the bad bar, once that is out of reach
};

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
    return is_window ? output - undisturbed : output - output;
}

TEST_P(BadBar, CostsTheBarsItReaches) {
    const auto& [name, built, bad, reach, is_window] = GetParam();
    for (const double number : {none, -infinity}) {
        Chain<Candle, double> undisturbed = built, disturbed = built, resumed = built;
        for (std::size_t i = 0; i < sample_bars.size(); ++i) {
            Candle bar = sample_bars[i];
            const double expected = undisturbed->update(bar).value_or(0.0);
            if (i == kBad) bar.*bad = number;
            const double output = disturbed->update(bar).value_or(0.0);
            const double again = resumed->update(bar).value_or(0.0);
            if (i >= kBad && i < kBad + reach) {
                EXPECT_FALSE(std::isfinite(output) || std::isfinite(again)) << number << " on bar " << i;
            } else {
                EXPECT_NEAR(distance(output, expected, is_window), 0.0, 1e-9) << number << " on bar " << i;
                EXPECT_NEAR(distance(again, expected, is_window), 0.0, 1e-9) << number << " on bar " << i;
            }
            const Status loaded = resumed->load_state(disturbed->save_state());
            ASSERT_TRUE(loaded) << loaded.error().text();
        }
    }
}
INSTANTIATE_TEST_SUITE_P(Indicators, BadBar, testing::ValuesIn(rows),
                         [](const auto& info) { return std::string(info.param.name); });

// Totals and prices that are not finite have been saved as null.
TEST(SavedAsNull, StartsAfresh) {
    const struct {
        Chain<Candle, double> chain;
        const char* state;
    } rows[] = {
        {over(Ad{}, each_bar()), R"({"cumulative":null})"},
        {over(*Sar::with(0.5, 1.0), each_bar()),
         R"({"step":0.5,"max":1.0,"bars":2,"is_long":true,"af":0.5,"ep":null,"sar":9,"prev_high":9,"prev_low":9})"},
    };
    for (const auto& [fresh, state] : rows) {
        Chain<Candle, double> resumed = fresh;
        ASSERT_TRUE(resumed->load_state(*parse_json(state)));
        for (const Candle& bar : sample_bars) EXPECT_EQ(resumed->update(bar), fresh->update(bar)) << state;
    }
}

}  // namespace
}  // namespace torvex
