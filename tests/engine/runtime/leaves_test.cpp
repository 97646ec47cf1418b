#include "every_indicator.h"
#include "indicators/makers.h"
#include "runtime/leaves/constant.h"
#include "runtime/leaves/get.h"
#include "runtime/leaves/pick.h"
#include "schema_of.h"

namespace torvex {
namespace {

Atom bar(double price) { return {Candle{price, price, price, price, 0.0}, {}, {}}; }
const Atom no_candle{{}, {}, Timestamp{1}};

// Entries as a symbol, perhaps with a stream ("BTC 1h"), and a price, or none for an atom without a candle.
Snapshot snapshot(std::initializer_list<std::pair<std::string, std::optional<double>>> entries) {
    Snapshot snapshot;
    for (const auto& [tags, price] : entries) {
        const std::size_t end = std::min(tags.find(' '), tags.size());
        std::optional<Symbol> symbol;
        std::optional<StreamId> stream;
        if (end > 0) symbol = Symbol(tags.substr(0, end));
        if (end < tags.size()) stream = StreamId(tags.substr(end + 1));
        snapshot.push(symbol, stream, price ? bar(*price) : no_candle);
    }
    return snapshot;
}

std::string picked(Pick pick, const Snapshot& snapshot) {
    try {
        const Atom* atom = pick.update(snapshot);
        EXPECT_EQ(pick.value(), atom);
        if (!atom) return "nothing";
        return atom->candle ? plain(atom->candle->close) : "no candle";
    } catch (const Stopped& stopped) {
        EXPECT_EQ(pick.value(), nullptr);
        const std::string text = stopped.what();
        return text.substr(0, text.find(" — "));
    }
}

TEST(Pick, TakesTheAtomThatItsSelectorNames) {
    const Selector btc{Symbol("BTC"), {}}, hourly{{}, StreamId("1h")}, daily{Symbol("BTC"), StreamId("1d")};
    const struct {
        const char* what;
        Pick pick;
        Snapshot snapshot;
        const char* atom;
    } rows[] = {
        {"the only candle", Pick(), snapshot({{"A", {}}, {"B", 2}, {"C", {}}}), "2"},
        {"no candle at all", Pick(), snapshot({{"A", {}}}), "nothing"},
        {"several candles", Pick(), snapshot({{"A", 1}, {"B", 2}, {"C", {}}}),
         "`close()` takes the only series of a bar. Among many symbols write `close(pick(symbol))`, and in a "
         "document `!close { source: !pick { symbol: BTC } }`.\n\n"
         "Snapshot::sole_atom_or_panic: no leaf named an asset, and this bar carries 2 priceable series"},
        {"the first of its name", Pick::matching(btc), snapshot({{"A", 1}, {"BTC", 2}, {"BTC", 3}}), "2"},
        {"named, without a candle", Pick::matching(btc), snapshot({{"A", 1}, {"BTC", {}}}), "no candle"},
        {"absent", Pick::matching(btc), snapshot({{"", 1}}), "nothing"},
        {"absent beside an untagged series", Pick::matching_or_sole(btc), snapshot({{"", 1}, {"A", {}}}), "1"},
        {"absent beside another symbol", Pick::matching_or_sole(btc), snapshot({{"ETH", 1}}), "nothing"},
        {"absent beside several", Pick::matching_or_sole(btc), snapshot({{"", 1}, {"", 2}}), "nothing"},
        {"no stream at all", Pick::matching_or_sole(hourly), snapshot({{"ETH", 1}}), "1"},
        {"absent beside another stream", Pick::matching_or_sole(daily), snapshot({{"BTC 1h", 1}}), "nothing"},
        {"several streams", Pick::matching(btc), snapshot({{"BTC 1d", 1}, {"A", 2}, {"BTC 1h", 3}}), "3"},
        {"a stream of a symbol without any", Pick::matching(daily), snapshot({{"A", 1}, {"BTC", 2}}), "2"},
        {"one stream of several", Pick::matching(daily), snapshot({{"BTC 1h", 1}, {"BTC 1d", 2}}), "2"},
    };
    for (const auto& row : rows) EXPECT_EQ(picked(row.pick, row.snapshot), row.atom) << row.what;
}

TEST(Pick, ForgetsASeriesThatDoesNotQuote) {
    Pick pick = Pick::matching({Symbol("A"), {}});
    const Snapshot with = snapshot({{"A", 1}}), without = snapshot({{"B", 1}});
    EXPECT_TRUE(pick.update(with));
    EXPECT_FALSE(pick.update(without));
    EXPECT_FALSE(pick.value());
}

TEST(Pick, StopsASliceWhereSteppingStops) {
    const auto total_of = [](Pick pick) {
        return over(make::cum_sum(),
                    over(make::field(BarField::close), Chain<Snapshot, Atom>(std::move(pick))));
    };
    auto stepped = over(make::sub(), total_of(Pick::matching({Symbol("A"), {}})), total_of(Pick())),
         sliced = stepped;
    const std::vector<Snapshot> bars = {snapshot({{"A", 1}}), snapshot({{"A", 2}}),
                                        snapshot({{"A", 5}, {"B", 1}}), snapshot({{"A", 7}})};
    EXPECT_THROW(for (const Snapshot& bar : bars) stepped->update(bar), Stopped);
    MaybeReal room[kSlice];
    EXPECT_THROW(sliced->update_slice(bars, room), Stopped);
    EXPECT_EQ(sliced->update(bars[3]), 5.0);
    EXPECT_EQ(stepped->update(bars[3]), 5.0);
}

TEST(BarField, HasNoValueOnABarWithoutACandle) {
    auto last = close();
    EXPECT_EQ(*last->update(bar(3)), 3.0);
    EXPECT_FALSE(last->update(no_candle));
    EXPECT_FALSE(last->value());
    EXPECT_EQ(last->readiness().stable_bars(), 1u);
}

TEST(Get, ReadsTheRowsWithItsColumns) {
    const auto columns = [](const char* first) {
        return schema_of(
            {{first, OverlayType::Real}, {"li\"sted", OverlayType::Bool}, {"venue", OverlayType::Str}});
    };
    const SchemaPtr own = columns("funding");
    EXPECT_EQ(*resolve(*own, "venue", OverlayType::Str), 2u);
    EXPECT_EQ(resolve(*own, "basis", OverlayType::Real).error().text(), "unknown overlay key: basis");
    EXPECT_EQ(resolve(*own, "li\"sted", OverlayType::Real).error().text(),
              R"(overlay column "li\"sted" has type Bool, expected Real)");

    const auto with = [](const SchemaPtr& schema, OverlayCell funding) {
        return Atom{{}, OverlayInfo(schema, {funding, true, SharedText("")}), {}};
    };
    auto funding = over(GetReal{"funding"}, Chain<Atom, Atom>(Identity<Atom>()));
    EXPECT_EQ(*funding->update(with(own, -0.0)), 0.0);
    for (const Atom& atom :
         {with(columns("basis"), 1.0), with(own, {}), with(own, infinity), with(own, std::nan("")), bar(1)}) {
        EXPECT_FALSE(funding->update(atom));
    }
    EXPECT_FALSE(funding->value());

    const Atom atom = with(own, {});
    auto venue = over(GetStr{"venue"}, Chain<Atom, Atom>(Identity<Atom>()));
    EXPECT_TRUE(venue->update(atom)->is_same_object(std::get<SharedText>(*atom.overlays->get(2))));
}

TEST(Get, ChecksTheColumnOfASavedState) {
    auto reader = over(GetReal{"funding"}, Chain<Atom, Atom>(Identity<Atom>()));
    EXPECT_EQ(reader->save_state().write(), R"({"key":"funding","source":null})");
    EXPECT_TRUE(reader->load_state(*parse_json("{}")));
    EXPECT_EQ(
        reader->load_state(*parse_json(R"({"key":"basis"})")).error().text(),
        "field `key`: state was saved with \"basis\" but this run is configured with \"funding\" — resuming continues "
        "the same strategy, so the document must not have changed");
}

TEST(Constant, HasItsValueBeforeAnyBarAndSlowsNothing) {
    Value<Atom> seventy(70.0);
    EXPECT_EQ(*seventy.value(), 70.0);
    EXPECT_EQ(seventy.readiness().stable_bars(), 0u);
    EXPECT_TRUE(seventy.load_state(*parse_json("[1]")));
    EXPECT_EQ(Readiness::together({{20, 5}, seventy.readiness()}).stable_bars(), 25u);
}

TEST(Readiness, SaturatesWhereItCannotCount) {
    const std::uint64_t most = std::numeric_limits<std::uint64_t>::max();
    EXPECT_EQ((Readiness{most, 1}.stable_bars()), most);
    EXPECT_EQ((Readiness{most, most}.then(5, 5).stable_bars()), most);
}

TEST(FlatSlices, WriteNaNForNothingAndNumbersForBooleans) {
    std::vector<Atom> bars(kSlice + 3, bar(2));
    bars[1] = no_candle;
    struct IsTwo {
        using Step = bool(double);
        MaybeBool push(double x) { return x == 2.0; }
    };
    auto chain = over(IsTwo{}, close());
    std::vector<double> outputs(bars.size());
    update_slice_flat(*chain, std::span<const Atom>(bars), outputs.data());
    EXPECT_TRUE(std::isnan(outputs[1]));
    outputs.erase(outputs.begin() + 1);
    EXPECT_EQ(outputs, std::vector<double>(kSlice + 2, 1.0));
}

}  // namespace
}  // namespace torvex
