#include <gtest/gtest.h>

#include "failure.h"
#include "indicators/ema.h"
#include "runtime/adapter.h"
#include "runtime/leaves/bar_field.h"
#include "runtime/leaves/constant.h"
#include "runtime/leaves/pick.h"

namespace torvex {
namespace {

using Atoms = Chain<Snapshot, Atom>;

struct Time {
    using Step = Timestamp(Atom);
    static constexpr bool saves_value = false;
    std::optional<Timestamp> push(const Atom& atom) const { return atom.time; }
};
struct IsHigh {
    using Step = bool(double);
    MaybeBool push(double x) const { return x > 10.0; }
};

AnyChain real() { return over(Field{BarField::close}, Atoms(Pick())); }
AnyChain boolean() { return over(IsHigh(), over(Field{BarField::close}, Atoms(Pick()))); }
AnyChain time_of_bar() { return over(Time(), Atoms(Pick())); }

const Candle candle{12, 12, 12, 12, 0};

TEST(AnyChain, ConvertsToItsOwnTypeOnly) {
    EXPECT_TRUE(real().into<double>());
    EXPECT_TRUE(boolean().into<bool>());
    EXPECT_TRUE(AnyChain(Atoms(Pick())).into<Atom>());
    EXPECT_EQ(boolean().into<double>().error().text(), "expected a Real expression, got Bool");
    EXPECT_EQ(time_of_bar().into<SharedText>().error().text(), "expected a Str expression, got Time");
    EXPECT_EQ(real().into<Atom>().error().text(), "expected a Atom expression, got Real");
    EXPECT_EQ(failure_of([] { real().expect<bool>("long enter"); }),
              "`long enter` built a Real chain, expected Bool — the per-symbol template was not probed at "
              "build time");
}

TEST(AnyChain, KeepsItsTypeWhenItIsWrapped) {
    const Chain<Snapshot, Candle> bars = over(CurrentBar(), Atoms(Pick()));
    auto wrapped = unstable(chain_over_candle(bars, over(Ema(5), *real().into<double>()))).into<double>();
    ASSERT_TRUE(wrapped);
    EXPECT_EQ(*(*wrapped)->update(Snapshot::of_atom({candle, {}, {}})), 12.0);
    EXPECT_EQ((*wrapped)->readiness().stable_bars(), 1u);
    EXPECT_EQ(unstable(time_of_bar()).type(), PayloadType::Time);
}

TEST(Adapter, TakesWhatCanBecomeItsInput) {
    Adapter close(real());
    EXPECT_EQ(close.input_type(), PayloadType::Snapshot);
    EXPECT_EQ(close.output_type(), PayloadType::Real);
    const Atom atom{candle, {}, {}};
    for (const PayloadValue& input :
         {PayloadValue(candle), PayloadValue(atom), PayloadValue(Snapshot::of_atom(atom))}) {
        EXPECT_EQ(std::get<double>(*close.update(input)), 12.0);
    }
    EXPECT_EQ(failure_of([&] { close.update(1.0); }),
              "PayloadIndicator input type mismatch: expected Snapshot, got Real");

    Adapter constant{Chain<Atom, SharedText>(ValueStr<Atom>(SharedText("x")))};
    EXPECT_EQ(std::get<SharedText>(*constant.update(candle)).str(), "x");
    EXPECT_EQ(failure_of([&] { constant.update(Snapshot()); }),
              "PayloadIndicator input type mismatch: expected Atom, got Snapshot");
}

TEST(Adapter, GivesValuesOfItsOutputType) {
    Adapter time(time_of_bar());
    EXPECT_FALSE(time.update(candle));
    EXPECT_EQ(std::get<Timestamp>(*time.update(Atom{{candle}, {}, Timestamp{5}})), Timestamp{5});

    // An atom is lent by the input, which the caller has given away.
    Adapter picked{AnyChain(Atoms(Pick()))};
    picked.update(candle);
    const Adapter copy = picked;
    picked.reset();
    EXPECT_FALSE(picked.value());
    EXPECT_EQ(std::get<Atom>(*copy.value()).candle->close, 12.0);
}

}  // namespace
}  // namespace torvex
