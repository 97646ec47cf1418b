#include "every_indicator.h"

#include <random>

namespace torvex {
namespace {

// Enough for a second slice, and for windows to have wrapped when the state is saved.
constexpr std::size_t kBars = 300, kHalf = 170;

std::vector<Atom> test_bars() {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> step(-1.0, 1.0), volume(1.0, 50.0);
    std::vector<Atom> bars;
    double price = 100.0;
    for (std::size_t i = 0; i < kBars; ++i) {
        const double open = price;
        // Around the bar on which states are saved nothing moves or trades, and windows come to hold only
        // zeros.
        const bool is_still = i + 10 > kHalf && i < kHalf + 10;
        if (i % 11 != 0 && !is_still) price += step(random);
        const double high = std::max(open, price) + 0.3, low = std::min(open, price) - 0.2;
        std::optional<Candle> candle = Candle{open, high, low, price, volume(random)};
        if (is_still) candle = Candle{price, price, price, price, 0.0};
        // Some slices lack bars, and one is whole.
        const bool is_whole = i > 120 && i < 249;
        if (i % 37 == 20 && !is_whole) candle.reset();
        bars.push_back({candle, {}, Timestamp{static_cast<std::int64_t>(i) * 7'200'000}});
    }
    return bars;
}

// A value in a form that compares bit by bit and shows itself.
std::string bits(double value) {
    return Json(std::bit_cast<std::uint64_t>(value)).write() + " = " + debug(value);
}
std::string bits(bool value) { return value ? "true" : "false"; }
std::string bits(const Lines& lines) {
    std::string text;
    for (const double value : lines.value) text += bits(value) + "; ";
    return text;
}
std::string bits(const Candle& bar) {
    return bits(Lines(bar.open, bar.high, bar.low, bar.close)) + bits(bar.volume);
}

template <class T>
std::string shown_bits(const Maybe<T>& value) {
    return value ? bits(*value) : "nothing";
}

template <class T>
std::vector<std::string> step(Chain<Atom, T>& chain, std::span<const Atom> bars) {
    std::vector<std::string> outputs;
    for (const Atom& bar : bars) outputs.push_back(shown_bits<T>(chain->update(bar)));
    return outputs;
}

void with_chain(const IndicatorRow& row, auto check) {
    TestedChain chain = row.build();
    std::visit(check, chain);
}

}  // namespace

TEST_P(EveryIndicator, GivesTheSameBitsInSlices) {
    const auto bars = test_bars();
    with_chain(GetParam(), [&]<class T>(Chain<Atom, T>& chain) {
        Chain<Atom, T> sliced = chain;
        const auto expected = step(chain, bars);
        std::vector<std::string> outputs;
        // Slices of every length up to the longest.
        for (std::size_t at = 0, count = 1; at < bars.size();
             at += count, count = std::min(count * 3, kSlice)) {
            count = std::min(count, bars.size() - at);
            SliceRoom<T> room;
            const Slice<T> slice = sliced->update_slice(std::span(bars).subspan(at, count), room);
            for (std::size_t i = 0; i < count; ++i) outputs.push_back(shown_bits<T>(slice[i]));
        }
        EXPECT_EQ(outputs, expected);
        EXPECT_EQ(shown_bits<T>(sliced->value()), shown_bits<T>(chain->value()));
    });
}

TEST_P(EveryIndicator, HasItsFirstValueWhenItsReadinessSays) {
    const auto bars = test_bars();
    with_chain(GetParam(), [&]<class T>(Chain<Atom, T>& chain) {
        const std::size_t warm_up = std::max<std::size_t>(chain->readiness().warm_up_bars, 1);
        std::size_t updates = 1;
        while (!chain->update(bars.at(updates - 1))) ++updates;
        EXPECT_TRUE(GetParam().waits ? updates >= warm_up : updates == warm_up)
            << "after " << updates << " updates, not " << warm_up;
    });
}

TEST_P(EveryIndicator, StartsAfreshAfterReset) {
    const auto bars = test_bars();
    with_chain(GetParam(), [&]<class T>(Chain<Atom, T>& chain) {
        const auto first = step(chain, bars);
        chain->reset();
        EXPECT_EQ(step(chain, bars), first);
    });
}

TEST_P(EveryIndicator, CopiesGoOnByThemselves) {
    const auto bars = test_bars();
    with_chain(GetParam(), [&]<class T>(Chain<Atom, T>& chain) {
        step(chain, std::span(bars).first(kHalf));
        Chain<Atom, T> copy = chain;
        const auto continued = step(chain, std::span(bars).subspan(kHalf));
        EXPECT_EQ(step(copy, std::span(bars).subspan(kHalf)), continued);
    });
}

TEST_P(EveryIndicator, ContinuesFromItsSavedState) {
    const auto bars = test_bars();
    with_chain(GetParam(), [&]<class T>(Chain<Atom, T>& chain) {
        Chain<Atom, T> resumed = chain;
        step(chain, std::span(bars).first(kHalf));
        const Json state = *parse_json(chain->save_state().write());
        const Status loaded = resumed->load_state(state);
        ASSERT_TRUE(loaded) << loaded.error().text();
        EXPECT_EQ(resumed->save_state().write(), state.write());
        const auto rest = std::span(bars).subspan(kHalf);
        EXPECT_EQ(step(resumed, rest), step(chain, rest));
    });
}

}  // namespace torvex
