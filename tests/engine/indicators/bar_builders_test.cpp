/*
 * Checks the chains that merge candles into larger ones, by number or by traded volume or value,
 * and the chains that run on the merged candles. Most tests push optional candles through a chain
 * and compare one line of text a bar, so that bars without a result are checked along with the
 * rest. Others save a chain in the middle of a bar, load the state into a new chain and let it
 * finish the bar. The table of chains also goes through the shared EveryIndicator tests.
 */
#include "every_indicator.h"
#include "indicators/accumulate.h"
#include "indicators/ema.h"
#include "indicators/latch.h"
#include "indicators/macd.h"
#include "indicators/ops/arithmetic.h"
#include "indicators/resample.h"
#include "indicators/sma.h"
#include "runtime/candle_over.h"
#include "runtime/leaves/pick.h"

namespace torvex {
namespace {

// The builder reads the incoming atoms, and each candle it completes goes on to `inner` as an atom
// of its own. `inner` thus counts built bars, while the whole chain is still updated with the
// original ones.
template <class T>
Chain<Atom, T> over_built(Chain<Atom, Candle> builder, Chain<Atom, T> inner) {
    return CandleOver<Atom, T>(std::move(builder), std::move(inner));
}

// The rows marked `waits_for_data` close a bar by what was traded, so the number of bars before
// their first value depends on the data.
const IndicatorRow bar_builders[] = {
    {"resample", [] { return over(Resample(4), bars()); }},
    {"volume_bars", [] { return over(Accumulate<VolumeMeasure>(90.0), bars()); }, waits_for_data},
    {"dollar_bars", [] { return over(Accumulate<DollarMeasure>(9000.0), bars()); }, waits_for_data},
    {"chain_over_built_bars", [] { return over_built(over(Resample(4), bars()), over(Ema(5), close())); }},
    {"latch", [] { return over(Latch<double>(), over_built(over(Resample(4), bars()), close())); }},
};
INSTANTIATE_TEST_SUITE_P(BarBuilders, EveryIndicator, testing::ValuesIn(bar_builders), row_name);

// One line a bar: what the chain gives on it, "-" for nothing.
std::string shown(const Maybe<Candle>& bar) {
    return bar ? fill("{} {} {} {} {}", bar->open, bar->high, bar->low, bar->close, bar->volume) : "-";
}
std::string shown(MaybeReal value) { return value ? plain(*value) : "-"; }

using Bars = std::vector<std::optional<Candle>>;

// An empty optional becomes an atom without a candle. The chain is advanced and not reset, so a
// caller can go on with it or save it afterwards.
std::vector<std::string> outputs(const auto& chain, const Bars& bars) {
    std::vector<std::string> lines;
    for (const auto& bar : bars) lines.push_back(shown(chain->update(Atom{bar, {}, Timestamp{0}})));
    return lines;
}
std::vector<std::string> built(auto core, const Bars& bars) {
    // Qualified, because the parameter `bars` hides the function of that name.
    return outputs(over(std::move(core), torvex::bars()), bars);
}

using Outputs = std::vector<std::string>;

TEST(Resample, CountsCandlesAndNotBars) {
    const Bars bars{Candle{10, 12, 9, 11, 100}, std::nullopt, Candle{11, 13, 10, 12, 50},
                    Candle{12, 12.5, 8, 9, 25}, Candle{9, 9, 9, 9, 1}};
    // The gap does not count, so the third candle is the fourth bar. The result has the first open
    // 10, the highest high 13, the lowest low 8, the last close 9 and the volume 100 + 50 + 25 =
    // 175; the fifth bar starts a new candle.
    EXPECT_EQ(built(Resample(3), bars), (Outputs{"-", "-", "-", "10 13 8 9 175", "-"}));
    EXPECT_EQ(built(Resample(1), {bars[0], bars[2]}), (Outputs{"10 12 9 11 100", "11 13 10 12 50"}));
}

// The measure and the volume are summed apart. Volumes 40, 30 and 50 close a bar at 120, and the
// next starts from zero. With 60, -20 and 40 the measure skips the negative one and reaches 60 +
// 40 = 100, while the volume shown is 60 - 20 + 40 = 80.
TEST(Accumulate, ClosesABarWhenItsMeasureReachesTheThreshold) {
    const auto volume = [](double volume) { return Candle{10, 11, 9, 10, volume}; };
    // What goes beyond the threshold is dropped, and reaching it exactly is enough.
    EXPECT_EQ(
        built(Accumulate<VolumeMeasure>(100), {volume(40), volume(30), volume(50), volume(60), volume(40)}),
        (Outputs{"-", "-", "10 11 9 10 120", "-", "10 11 9 10 100"}));
    // The typical price is 10.
    EXPECT_EQ(built(Accumulate<DollarMeasure>(1000), {volume(100), volume(50), std::nullopt, volume(50)}),
              (Outputs{"10 11 9 10 100", "-", "-", "10 11 9 10 100"}));
    // A volume that measures nothing still widens the bar.
    EXPECT_EQ(built(Accumulate<VolumeMeasure>(100), {volume(60), Candle{10, 15, 5, 10, -20}, volume(40)}),
              (Outputs{"-", "-", "10 15 5 10 80"}));
    // A NaN volume adds nothing to the measure, so the next 100 closes the bar. It does make that
    // bar's volume NaN, but not the following one's.
    EXPECT_EQ(built(Accumulate<VolumeMeasure>(100), {volume(nan), volume(100), volume(100)}),
              (Outputs{"-", "10 11 9 10 NaN", "10 11 9 10 100"}));
    EXPECT_THROW(Accumulate<VolumeMeasure>(0.0), InvariantFailure);
    // Braces are needed here: with parentheses the statement would declare a variable called
    // `infinity` and construct nothing from the number.
    EXPECT_THROW(Accumulate<VolumeMeasure>{infinity}, InvariantFailure);
}

TEST(BarBuilders, ResumeABarInProgress) {
    const auto resumed = [](auto core, const Bars& before, const Candle& after) {
        // `fresh` is copied before the chain reads a bar, so what it knows of the open bar comes
        // from the loaded state.
        auto chain = over(core, torvex::bars()), fresh = chain;
        outputs(chain, before);
        // The state goes through its written text, as a stored one would, and not just from one
        // object to the other.
        EXPECT_TRUE(fresh->load_state(*parse_json(chain->save_state().write())));
        return outputs(fresh, {after})[0];
    };
    const Bars before{Candle{10, 12, 9, 11, 30}, Candle{11, 12, 8, 11, 30}};
    const Candle last{11, 13, 10, 12, 50};
    // Both builders have 60 of volume in the open bar and close it with the last 50: the third
    // candle for the one, 110 against a threshold of 100 for the other.
    EXPECT_EQ(resumed(Resample(3), before, last), "10 13 8 12 110");
    EXPECT_EQ(resumed(Accumulate<VolumeMeasure>(100), before, last), "10 13 8 12 110");
    // A price that has no JSON form leaves the bar open.
    EXPECT_EQ(resumed(Resample(3), {Candle{nan, 12, 9, 11, nan}, before[1]}, last), "NaN 13 8 12 NaN");
}

TEST(BarBuilders, CompareWhatTheirStateWasSavedWith) {
    const auto refusal = [](auto core, const char* state) {
        const Status status = over(std::move(core), bars())->load_state(*parse_json(state));
        return status ? std::string("loaded") : status.error().text();
    };
    EXPECT_EQ(
        refusal(Resample(4), R"({"inner":{},"every":5})"),
        "field `every`: state was saved with 5 but this run is configured with 4 — resuming continues the "
        "same strategy, so the document must not have changed");
    // The state lacks `count` but holds a `high`, and the refusal names the field that is absent,
    // reading it as null.
    EXPECT_EQ(refusal(Resample(4), R"({"inner":{},"high":0})"),
              "field `count`: invalid type: null, expected usize");
    // Null is refused here but loads into an Accumulate, as the next check shows.
    EXPECT_EQ(refusal(Resample(4), "null"), "expected a state object, got null");
    EXPECT_EQ(refusal(Accumulate<DollarMeasure>(4), "null"), "loaded");
    EXPECT_TRUE(refusal(Accumulate<DollarMeasure>(4), R"({"inner":{"source":null},"threshold":5.0})")
                    .starts_with("field `threshold`: state was saved with 5.0 but"));
}

TEST(CandleOver, AdvancesItsInnerChainOnBuiltBarsOnly) {
    const auto bar = [](double close) { return Candle{close, close, close, close, 1}; };
    const auto chain = over_built(over(Resample(2), bars()), over(Sma(2), close()));
    // Closes 1 and 2 build a bar that closes at 2; 3 and 4, across the gap, build one that closes
    // at 4. The average of the two, 3, appears on the bar that completes the second, and the next
    // bar gives nothing again.
    EXPECT_EQ(outputs(chain, {bar(1), bar(2), bar(3), std::nullopt, bar(4), bar(5)}),
              (Outputs{"-", "-", "-", "-", "3", "-"}));
    EXPECT_FALSE(chain->value());
    // Counted in incoming candles: two built bars of two candles each give the first value on the
    // fourth, after three without.
    EXPECT_EQ(chain->readiness().warm_up_bars, 3u);
}

TEST(CandleOver, ReadsSharedLinesOnItsOwnBars) {
    const auto macd = over(Macd(2, 5, 3), close());
    const Chain<Atom, double> alone = over(Component{0}, macd),
                              shared = SharedComponent<Atom>(std::make_shared<SharedCell<Atom>>(macd), 0);
    // The line is used twice, on the incoming bars and on the built ones. With `shared` both uses
    // come from one cell, and a result kept for the incoming bars must not be served to the built
    // ones; `alone` shows what is right.
    const auto both = [](const Chain<Atom, double>& line) {
        return over(SubOp(), line, over_built(over(Resample(2), bars()), line));
    };
    const auto bar = [](double close) { return Candle{close, close, close, close, 1}; };
    const Bars series{bar(1), bar(2), bar(4), bar(3), bar(5), bar(7)};
    EXPECT_EQ(outputs(both(shared), series), outputs(both(alone), series));
}

TEST(CandleOver, BuiltBarsHaveNeitherTimeNorTags) {
    const Symbol btc("BTC");
    const Chain<Snapshot, Atom> pick = Pick::matching_or_sole(Selector{btc, {}});
    // The inner chain gives the built atom itself, which stays readable for the whole slice.
    const Chain<Snapshot, Atom> chain =
        CandleOver<Snapshot, Atom>(over(Resample(1), over(CurrentBar{}, pick)), pick);
    std::vector<Snapshot> bars(3);
    for (std::size_t i = 0; i < bars.size(); ++i) {
        const double price = static_cast<double>(i);
        bars[i].push(btc, {}, Atom{Candle{price, price, price, price, 1}, {}, Timestamp{0}});
    }
    const Atom* atoms[3];
    // The pointers are read only after the whole slice is done. The closes 0, 1 and 2 would not
    // all be found if the three atoms shared one place.
    chain->update_slice(bars, atoms);
    for (std::size_t i = 0; i < bars.size(); ++i) {
        ASSERT_TRUE(atoms[i]);
        EXPECT_EQ(atoms[i]->candle->close, static_cast<double>(i));
        EXPECT_FALSE(atoms[i]->time);
    }
}

TEST(CandleOver, LoadsWhatItFinds) {
    const auto chain = over_built(over(Resample(2), bars()), over(Sma(2), close()));
    // Absent parts are accepted, but a part that is present must suit the chain it belongs to.
    EXPECT_TRUE(chain->load_state(Json::Object{}));
    EXPECT_TRUE(chain->load_state({}));
    EXPECT_EQ(chain->load_state(Json::List{}).error().text(), "expected an object with `outer` and `inner`");
    EXPECT_EQ(chain->load_state(Json::Object{{"inner", 5}}).error().text(), "expected a state object, got 5");
}

TEST(Latch, HoldsAValueUntilTheNext) {
    const Chain<Atom, double> chain = over(Latch<double>(), close());
    const auto price = [](double close) { return Candle{0, 0, 0, close, 0}; };
    // A NaN is a value like others: it replaces the 1 and is held through the next gap.
    EXPECT_EQ(outputs(chain, {std::nullopt, price(1), std::nullopt, price(nan), std::nullopt}),
              (Outputs{"-", "1", "1", "NaN", "NaN"}));
    const Json state = chain->save_state();
    // Cleared first, so that the NaN found below can only come from the loaded state.
    chain->reset();
    EXPECT_TRUE(chain->load_state(state));
    EXPECT_TRUE(chain->value() && std::isnan(*chain->value()));
    EXPECT_TRUE(chain->load_state(*parse_json(R"({"inner":{},"value":3})")));
    EXPECT_EQ(chain->value(), MaybeReal(3.0));
    EXPECT_EQ(chain->load_state(*parse_json(R"({"inner":{},"value":"3"})")).error().text(),
              "field `value`: invalid type: string \"3\", expected f64");
}

}  // namespace
}  // namespace torvex
