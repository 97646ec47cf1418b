// Chains pass on values that are lent, in slices and in nodes that copies share. Whatever a chain is made of,
// and however it is run, it must give the same.
#include "dice.h"
#include "every_indicator.h"
#include "indicators/latch.h"
#include "indicators/match.h"
#include "indicators/recipes.h"
#include "runtime/atom_over_candle.h"
#include "runtime/candle_over.h"
#include "runtime/component.h"
#include "runtime/leaves/constant.h"
#include "runtime/leaves/get.h"
#include "runtime/leaves/pick.h"
#include "runtime/signal_box.h"
#include "runtime/unstable.h"
#include "schema_of.h"

namespace torvex {
namespace {

// --- inputs -----------------------------------------------------------------------------------------------

const Symbol symbols[] = {Symbol("A"), Symbol("B")};
const SharedText texts[] = {SharedText("bull"), SharedText("bear")};
const SchemaPtr schema =
    schema_of({{"real", OverlayType::Real}, {"bool", OverlayType::Bool}, {"str", OverlayType::Str}});

void fill_in(double& price, Dice& dice) { price = 90.0 + static_cast<double>(dice.below(160)) / 8.0; }
void fill_in(Candle& bar, Dice& dice) {
    for (double* price : {&bar.open, &bar.close, &bar.volume}) fill_in(*price, dice);
    bar.high = std::max(bar.open, bar.close) + 0.5;
    bar.low = std::min(bar.open, bar.close) - 0.25;
}
// Each part of an atom, and each overlay, is missing now and then.
void fill_in(Atom& atom, Dice& dice) {
    if (!dice.one_in(12)) fill_in(atom.candle.emplace(), dice);
    if (!dice.one_in(12)) atom.time = Timestamp{static_cast<std::int64_t>(dice.below(1'000'000)) * 3'600'000};
    if (dice.one_in(12)) return;
    double real;
    fill_in(real, dice);
    std::vector<OverlayCell> cells{real, dice.one_in(2), dice.one_of(texts)};
    if (dice.one_in(4)) cells[dice.below(3)].reset();
    atom.overlays = OverlayInfo(schema, std::move(cells));
}
void fill_in(Snapshot& snapshot, Dice& dice) {
    for (const Symbol& symbol : symbols) {
        Atom atom;
        fill_in(atom, dice);
        if (!dice.one_in(12)) snapshot.push(symbol, {}, std::move(atom));
    }
}

// --- chains -----------------------------------------------------------------------------------------------

template <class Out>
using As = std::type_identity<Out>;

// Grows chains of any output over one type of input. Lines of the same multi-output indicators share it, or
// each has a copy of its own: the chains of one seed must give the same.
template <class In>
class Grower {
public:
    Grower(std::uint32_t seed, bool shares_lines) : dice_(seed), shares_lines_(shares_lines) {}

    template <class Out>
    Chain<In, Out> grow(std::size_t height) {
        if (height == 0) return leaf(As<Out>{});
        --height;
        if constexpr (has_atoms) {
            if (dice_.one_in(6)) return CandleOver<In, Out>(grow<Candle>(height), grow<Out>(height));
        }
        if constexpr (std::is_same_v<In, Atom> && std::is_arithmetic_v<Out>) {
            if (dice_.one_in(8)) return lifted<Out>(height);
        }
        if constexpr (std::is_arithmetic_v<Out>) {
            if (dice_.one_in(12)) {
                reads_every_bar_ = true;
                return over(Latch<Out>{}, grow<Out>(height));
            }
        }
        if (dice_.one_in(12)) return Unstable<In, Out>(grow<Out>(height));
        return node(As<Out>{}, height);
    }

    // Constants, pulses and what fills gaps go by all bars, whatever they carry.
    bool reads_every_bar() const { return reads_every_bar_; }

private:
    static constexpr bool has_atoms = std::is_same_v<In, Atom> || std::is_same_v<In, Snapshot>;
    static constexpr bool has_bars = has_atoms || std::is_same_v<In, Candle>;

    template <class Out>
    using Ways = std::initializer_list<std::function<Chain<In, Out>()>>;

    std::uint64_t period() { return 1 + dice_.below(9); }
    BarField any_field() { return static_cast<BarField>(dice_.below(7)); }
    Chain<In, Atom> atoms() { return leaf(As<Atom>{}); }

    Chain<In, Atom> leaf(As<Atom>) {
        if constexpr (std::is_same_v<In, Atom>) {
            return Identity<Atom>();
        } else {
            return Pick::matching_or_sole({dice_.one_of(symbols), {}});
        }
    }
    Chain<In, Candle> leaf(As<Candle>) {
        if constexpr (has_atoms) {
            return over(make::current(), atoms());
        } else {
            return Identity<Candle>();
        }
    }
    Chain<In, double> leaf(As<double>) {
        if (dice_.one_in(6)) {
            reads_every_bar_ = true;
            return Value<In>(100.0);
        }
        if constexpr (has_atoms) {
            return dice_.one_of(Ways<double>{
                [&] { return over(make::field(any_field()), grow<Atom>(dice_.below(2))); },
                [&] { return over(GetReal{"real"}, atoms()); },
                [&] { return over(make::calendar(CalendarField::hour), atoms()); },
            })();
        } else if constexpr (has_bars) {
            return CandleField(any_field());
        } else {
            return Identity<double>();
        }
    }
    Chain<In, bool> leaf(As<bool>) {
        if constexpr (has_atoms) {
            if (dice_.one_in(2)) return over(GetBool{"bool"}, atoms());
        }
        reads_every_bar_ = true;
        return over<In>(make::every(period()));
    }
    Chain<In, SharedText> leaf(As<SharedText>) {
        if constexpr (has_atoms) {
            if (!dice_.one_in(4)) return over(GetStr{"str"}, atoms());
        }
        return ValueStr<In>(dice_.one_of(texts));
    }
    Chain<In, Lines> leaf(As<Lines>) { return over(make::macd(2, 5, 3), grow<double>(0)); }

    Chain<In, double> node(As<double>, std::size_t height) {
        const auto real = [&] { return grow<double>(height); };
        const auto signal = [&] { return grow<bool>(height); };
        return dice_.one_of(Ways<double>{
            [&] { return over(make::sma(period()), real()); },
            [&] { return over(make::ema(period()), real()); },
            [&] { return over(make::diff(period()), real()); },
            [&] { return over(make::rolling_max(period()), real()); },
            [&] { return over(make::sub(), real(), real()); },
            [&] { return over(make::max(), real(), real()); },
            [&] { return over(make::if_else(), signal(), real(), real()); },
            [&] { return bars_since(height); },
            [&] { return line(height); },
            [&] {
                return match(bars_since(height), {0.0, 1.0}, height);
            },
            [&] {
                return match(grow<SharedText>(height), {texts[0], texts[1]}, height);
            },
        })();
    }
    Chain<In, bool> node(As<bool>, std::size_t height) {
        const auto real = [&] { return grow<double>(height); };
        const auto signal = [&] { return grow<bool>(height); };
        return dice_.one_of(Ways<bool>{
            [&] { return over(make::gt({}), real(), real()); },
            [&] { return over(make::crosses_above({}), real(), real()); },
            [&] { return over(make::document_crosses_below({}), real(), real()); },
            [&] { return over(make::same_text(), grow<SharedText>(height), grow<SharedText>(height)); },
            [&] { return over(make::became_true(), signal()); },
            [&] { return over(make::and_(), signal(), signal()); },
            [&] { return over(make::or_(), boxed(signal()), boxed(signal())); },
        })();
    }
    Chain<In, Candle> node(As<Candle>, std::size_t height) {
        if (dice_.one_in(2)) return over(make::resample(period()), grow<Candle>(height));
        return over(make::volume_bars(300.0), grow<Candle>(height));
    }
    Chain<In, Lines> node(As<Lines>, std::size_t height) {
        if constexpr (has_bars) {
            if (dice_.one_in(2)) return over(make::adx(period()), grow<Candle>(height));
        }
        return donchian(grow<double>(height), grow<double>(height), period());
    }
    Chain<In, SharedText> node(As<SharedText>, std::size_t height) { return grow<SharedText>(height); }
    Chain<In, Atom> node(As<Atom>, std::size_t height) { return grow<Atom>(height); }

    Chain<In, double> bars_since(std::size_t height) { return over(make::bars_since(), grow<bool>(height)); }
    template <class Key>
    Chain<In, double> match(Chain<In, Key> key, std::array<Key, 2> patterns, std::size_t height) {
        return Match<In, Key>(std::move(key),
                              {{patterns[0], grow<double>(height)}, {patterns[1], grow<double>(height)}},
                              grow<double>(height));
    }
    Chain<In, double> line(std::size_t height) {
        if (multis_.empty() || dice_.one_in(3)) {
            multis_.push_back(std::make_shared<SharedCell<In>>(grow<Lines>(height)));
        }
        const auto& multi = dice_.one_of(multis_);
        const std::size_t line = dice_.below(3);
        if (shares_lines_) return SharedComponent<In>(multi, line);
        return over(Component{line}, multi->multi);
    }
    Chain<In, bool> boxed(Chain<In, bool> signal) { return SignalBox<In>(std::move(signal)); }
    template <class Out>
    Chain<In, Out> lifted(std::size_t height) {
        Grower<Candle> grower(dice_.below(1'000'000), shares_lines_);
        return AtomOverCandle<Out>(grower.template grow<Out>(height));
    }

    Dice dice_;
    bool shares_lines_, reads_every_bar_ = false;
    std::vector<std::shared_ptr<SharedCell<In>>> multis_;
};

// --- runs -------------------------------------------------------------------------------------------------

// What a chain shows after one bar.
struct Shown {
    MaybeReal output, value;
};

bool same_bits(MaybeReal left, MaybeReal right) {
    const auto bits = [](MaybeReal value) { return std::bit_cast<std::uint64_t>(value); };
    return bits(left) == bits(right) || (left && right && std::isnan(*left) && std::isnan(*right));
}

template <class In>
Chain<In, double> run_of(Chain<In, double> chain) {
    RunCells cells;
    chain->join_run(cells);
    return chain;
}

template <class In>
std::vector<Shown> step_by_row(Chain<In, double>& chain, std::span<const In> inputs) {
    std::vector<Shown> shown;
    for (const In& input : inputs) {
        const MaybeReal output = chain->update(In(input));
        shown.push_back({output, chain->value()});
    }
    return shown;
}

// Candles that lie in columns, which chains lend as they lie.
Bars in_columns(const std::vector<Candle>& bars, std::vector<double>& columns) {
    for (const auto price : {&Candle::open, &Candle::high, &Candle::low, &Candle::close, &Candle::volume}) {
        for (const Candle& bar : bars) columns.push_back(bar.*price);
    }
    const auto column = [&](std::size_t price) { return columns.data() + price * bars.size(); };
    return Bars::in_columns({column(0), column(1), column(2), column(3), column(4)}, bars.size());
}

// Steps the chain in slices of random lengths, of which each goes away before the next comes, and puts a copy
// in its place now and then.
template <class In>
void expect_in_slices(std::span<const Shown> expected, Chain<In, double> chain, std::span<const In> inputs,
                      Dice& dice) {
    for (std::size_t at = 0, count; at < inputs.size(); at += count) {
        count = std::min(dice.below(kSlice + 1), inputs.size() - at);
        {
            const std::vector<In> slice(inputs.begin() + at, inputs.begin() + at + count);
            std::vector<double> columns;
            MaybeReal room[kSlice];
            Inputs<In> lent = std::span(slice);
            if constexpr (std::is_same_v<In, Candle>) {
                if (dice.one_in(2)) lent = in_columns(slice, columns);
            }
            const Slice<double> outputs = chain->update_slice(lent, room);
            ASSERT_EQ(outputs.size(), count);
            for (std::size_t i = 0; i < count; ++i) {
                ASSERT_TRUE(same_bits(outputs[i], expected[at + i].output)) << "on bar " << at + i;
            }
        }
        if (count == 0) continue;
        ASSERT_TRUE(same_bits(chain->value(), expected[at + count - 1].value))
            << "after bar " << at + count - 1;
        if (dice.one_in(3)) chain = Chain<In, double>(chain);
    }
}

template <class In>
void expect_resumed(std::span<const Shown> expected, Chain<In, double> chain, std::span<const In> inputs,
                    const Json& state) {
    const Status loaded = chain->load_state(*parse_json(state.write()));
    ASSERT_TRUE(loaded) << loaded.error().text();
    const std::vector<Shown> shown = step_by_row(chain, inputs);
    for (std::size_t i = 0; i < shown.size(); ++i) {
        const MaybeReal output = shown[i].output, wanted = expected[i].output;
        ASSERT_EQ(output.has_value(), wanted.has_value()) << "on bar " << i;
        const double distance = wanted ? std::fabs(*output - *wanted) / (1.0 + std::fabs(*wanted)) : 0.0;
        ASSERT_LT(distance, 1e-9) << "on bar " << i;
    }
}

template <class In>
void check(std::uint32_t seed) {
    SCOPED_TRACE(seed);
    Dice dice(seed);
    const std::size_t height = 2 + dice.below(4);
    const Chain<In, double> chain = Grower<In>(seed, true).template grow<double>(height),
                            unshared = Grower<In>(seed, false).template grow<double>(height);
    std::vector<In> inputs(400);
    for (In& input : inputs) fill_in(input, dice);
    const auto [before, after] =
        std::pair(std::span<const In>(inputs).first(190), std::span<const In>(inputs).subspan(190));

    Chain<In, double> by_row = run_of(chain);
    std::vector<Shown> expected = step_by_row(by_row, before);
    const Chain<In, double> copy = run_of(by_row);
    const Json state = by_row->save_state();
    const std::vector<Shown> rest = step_by_row(by_row, after);
    expected.insert(expected.end(), rest.begin(), rest.end());

    {
        SCOPED_TRACE("in slices");
        expect_in_slices<In>(expected, unshared, inputs, dice);
    }
    {
        SCOPED_TRACE("a copy with cells of its own");
        expect_in_slices<In>(rest, copy, after, dice);
    }
    {
        SCOPED_TRACE("saved and loaded");
        expect_resumed<In>(rest, run_of(chain), after, state);
    }
    by_row->reset();
    {
        SCOPED_TRACE("reset");
        expect_in_slices<In>(expected, by_row, inputs, dice);
    }
}

template <class In>
class RandomChains : public testing::Test {};
using Roots = testing::Types<Candle, Atom, double, Snapshot>;
TYPED_TEST_SUITE(RandomChains, Roots);

TYPED_TEST(RandomChains, GiveTheSameHoweverTheyAreRun) {
    for (std::uint32_t seed = 0; seed < 60 && !this->HasFailure(); ++seed) check<TypeParam>(seed);
}

// Stocks beside a coin: at weekends their indicators stand still.
TEST(RandomChains, PassOverBarsThatLackTheirSeries) {
    Snapshot weekend;
    weekend.push(Symbol("C"), {}, {Candle{1, 1, 1, 1, 1}, {}, Timestamp{0}});
    std::size_t checked = 0;
    for (std::uint32_t seed = 0; seed < 4000 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        Dice dice(seed);
        Grower<Snapshot> grower(seed, true);
        const Chain<Snapshot, double> chain = grower.grow<double>(2 + dice.below(4));
        if (grower.reads_every_bar()) continue;
        Chain<Snapshot, double> alone = run_of(chain), beside = run_of(chain);
        for (std::size_t bar = 0; bar < 100; ++bar) {
            while (dice.one_in(3)) beside->update(weekend);
            Snapshot input;
            fill_in(input, dice);
            const MaybeReal wanted = alone->update(input);
            ASSERT_TRUE(same_bits(beside->update(input), wanted)) << "on bar " << bar;
            checked += wanted.has_value();
        }
    }
    EXPECT_GT(checked, 5000u);
}

}  // namespace
}  // namespace torvex
