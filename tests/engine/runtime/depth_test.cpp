#include "every_indicator.h"
#include "indicators/ema.h"
#include "indicators/ops/arithmetic.h"
#include "indicators/sma.h"
#include "small_stack.h"

namespace torvex {
namespace {

Chain<Atom, double> averages_of_averages(std::size_t depth) {
    auto chain = close();  // two nodes
    for (std::size_t node = 2; node < depth; ++node) chain = over(Ema(3), std::move(chain));
    return chain;
}

TEST(Depth, TheDeepestChainDoesAllThatAChainDoes) {
    on_a_small_stack([] {
        auto chain = averages_of_averages(2000);
        const std::vector<Atom> bars(kSlice, Atom{Candle{1, 1, 1, 1, 1}, {}, {}});
        MaybeReal outputs[kSlice];
        chain->update_slice(std::span(bars), outputs);
        EXPECT_EQ(*outputs[kSlice - 1], 1.0);
        EXPECT_EQ(chain->readiness().warm_up_bars, 1u);

        const auto saved = parse_json(chain->save_state().write());
        ASSERT_TRUE(saved);
        auto copy = chain;
        copy->reset();
        EXPECT_TRUE(copy->load_state(*saved));
        EXPECT_EQ(copy->save_state(), *saved);
        EXPECT_EQ(*copy->update(bars[0]), 1.0);
    });
}

TEST(Depth, ADeeperChainIsRefused) {
    try {
        averages_of_averages(2001);
        FAIL();
    } catch (const Stopped& stopped) {
        EXPECT_STREQ(stopped.what(), "an indicator chain can be at most 2000 nodes deep");
    }
}

TEST(Depth, AChainThatDoublesIsRefusedBeforeItFillsTheMemory) {
    auto chain = close();
    EXPECT_THROW(for (int i = 0; i < 64; ++i) chain = over(MulOp{}, chain, chain), Stopped);
}

// A window longer than the memory is refused or costs nothing until it is filled, also when it is copied.
TEST(Windows, OfAnyLengthAreNotTouched) {
    EXPECT_THROW(Sma(std::numeric_limits<std::size_t>::max()), std::bad_alloc);
    for (const std::size_t period : {10'000'000'000, 1'000'000'000'000}) {
        try {
            auto chain = over(Sma(period), close());
            auto copy = chain;
            EXPECT_FALSE(copy->update(Atom{Candle{1, 1, 1, 1, 1}, {}, {}}));
        } catch (const std::bad_alloc&) {
        }
    }
}

}  // namespace
}  // namespace torvex
