/*
 * Pins how symbols are hashed, ordered and shared between threads, and how a snapshot finds,
 * joins, replaces and copies its entries, each an atom that may have a symbol and a stream. Small
 * helpers make flat bars, so a single price tells which entry a lookup gave back. The random cases
 * are compared with a plain scan or with values fixed beforehand, and their generators have
 * constant seeds, so that a failure comes again on the next run.
 */
#include "snapshot/snapshot.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace torvex {
namespace {

Atom bar(double price) { return {Candle{price, price, price, price, 0.0}, {}, {}}; }
Atom without_candle(std::int64_t time) { return {{}, {}, Timestamp{time}}; }
// Gives -1.0 for no atom, a price that no bar here has. An atom that is given must have a candle,
// since its close is read without a look.
double price(const Atom* atom) { return atom ? atom->candle->close : -1.0; }

Selector symbol(std::string_view name) { return {Symbol(name), {}}; }

TEST(Symbol, HashesItsBytesInWords) {
    EXPECT_EQ(fx_hash(""), 0u);
    EXPECT_EQ(std::hash<Symbol>()(Symbol("")), 0x2b44f56ffae88a6b);
    // One word of eight, then four, two and one.
    const auto word = [](std::string_view bytes) {
        // The last byte is shifted in first, so the first ends up lowest: "P." becomes 0x2E50. The
        // cast keeps a byte above 127 from filling the upper bits with its sign.
        std::uint64_t word = 0;
        for (std::size_t i = bytes.size(); i-- > 0;) word = word << 8 | static_cast<unsigned char>(bytes[i]);
        return word;
    };
    std::uint64_t expected = 0;
    // Fifteen bytes are 8 + 4 + 2 + 1, so each size of part is taken once.
    for (const char* part : {"BTC-USDT", "-PER", "P.", "X"}) expected = fx_step(expected, word(part));
    EXPECT_EQ(fx_hash("BTC-USDT-PERP.X"), expected);
    EXPECT_LT(Symbol("BTC"), Symbol("BTCUSDT"));
}

TEST(Symbol, IsTheSameForThreadsThatNameItAtOnce) {
    std::vector<std::vector<Symbol>> named(8);
    {
        // The threads join when this vector is destroyed, so the block must end before the names
        // are compared. Each thread fills a vector of its own, and so what they contend for is the
        // making of equal symbols.
        std::vector<std::jthread> threads;
        for (std::vector<Symbol>& names : named) {
            threads.emplace_back([&] {
                for (int i = 0; i < 5000; ++i) names.emplace_back("at once " + std::to_string(i));
            });
        }
    }
    for (const std::vector<Symbol>& names : named) EXPECT_EQ(names, named[0]);
    EXPECT_EQ(named[0][4999].str(), "at once 4999");
}

// Both ways of finding an entry, by scan and by index, on either side of the width from which the index serves.
TEST(Snapshot, FindsTheFirstMatchAtEveryWidth) {
    std::mt19937 random(5);
    for (const std::size_t width : {1, 31, 32, 33, 200}) {
        Snapshot snapshot;
        for (std::size_t i = 0; i < width; ++i) {
            std::optional<Symbol> name;
            // About one entry in five has no name. The others draw from 40 names, so that a width
            // of 200 has many duplicates and the first of them must win.
            if (random() % 5) name = Symbol("S" + std::to_string(random() % 40));
            std::optional<StreamId> stream;
            if (random() % 3) stream = StreamId(std::to_string(random() % 2 + 1) + "h");
            snapshot.push(name, stream, bar(static_cast<double>(i)));
            // Reached at i = 35, 75, 115, 155 and 195, so in the width of 200 alone.
            if (i % 40 == 35) snapshot.find(symbol("S1"));  // an index that the next push must drop
        }
        // S40 is never pushed, nor is the stream 3h, so lookups that must fail are among the
        // cases. The empty text leaves the stream out of the selector.
        for (int wanted = 0; wanted < 41; ++wanted) {
            for (const char* stream : {"", "1h", "2h", "3h"}) {
                for (const bool named : {false, true}) {
                    Selector selector;
                    if (named) selector.symbol = Symbol("S" + std::to_string(wanted));
                    if (*stream) selector.stream = StreamId(stream);
                    const auto& entries = snapshot.entries();
                    const auto first = std::ranges::find_if(entries, [&](const Snapshot::Entry& entry) {
                        return selector.matches(entry.symbol, entry.stream);
                    });
                    // Addresses are compared, so find must give the atom inside the entries and
                    // not an equal copy.
                    ASSERT_EQ(snapshot.find(selector), first == entries.end() ? nullptr : &first->atom)
                        << selector.debug() << " among " << width;
                }
            }
        }
    }
}

TEST(Snapshot, IsReadByManyThreadsAtOnce) {
    for (int round = 0; round < 50; ++round) {
        Snapshot snapshot;
        // With 64 entries the index serves, and nobody has searched yet, so the four readers meet
        // at the first lookup. A new snapshot in each round repeats that meeting.
        for (int i = 0; i < 64; ++i) snapshot.push(Symbol("S" + std::to_string(i)), {}, bar(i));
        std::vector<std::jthread> readers;
        std::atomic<int> wrong = 0;
        for (int reader = 0; reader < 4; ++reader) {
            readers.emplace_back([&wrong, snapshot] {
                for (int i = 63; i >= 0; --i)
                    wrong += price(snapshot.find(symbol("S" + std::to_string(i)))) != i;
            });
        }
        // Clearing joins the readers. Without it the count would be read too early, and it would
        // also be destroyed before them, as it is declared after them.
        readers.clear();
        EXPECT_EQ(wrong, 0);
    }
}

TEST(Snapshot, CopiesSeeNothingOfLaterChanges) {
    Snapshot snapshot = Snapshot::of_atom(bar(1));
    const Snapshot copy = snapshot;
    // A copy shares the entries until one side changes. The push below must then leave the copy
    // with what it had.
    EXPECT_EQ(&copy.entries(), &snapshot.entries());
    snapshot.push(Symbol("A"), {}, bar(2));
    EXPECT_EQ(copy.size(), 1u);
    EXPECT_EQ(snapshot.size(), 2u);
}

TEST(Snapshot, AssigningReplacesEveryPartialMatch) {
    const StreamId hourly("1h"), daily("1d");
    Snapshot snapshot;
    snapshot.push(Symbol("A"), hourly, bar(1));
    snapshot.push(Symbol("B"), hourly, bar(2));
    snapshot.push(Symbol("A"), daily, bar(3));
    // The selector names no stream, so it matches A on both streams. Both go, and one entry
    // without a stream comes in behind that of B.
    snapshot.assign(symbol("A"), bar(4));
    ASSERT_EQ(snapshot.size(), 2u);
    EXPECT_EQ(price(snapshot.find(symbol("A"))), 4.0);
    EXPECT_FALSE(snapshot.entries()[1].stream);
    // An empty selector matches everything, so a single entry is left.
    snapshot.assign({}, bar(5));
    EXPECT_EQ(snapshot.size(), 1u);
}

OverlayInfo columns(std::initializer_list<std::pair<const char*, double>> cells) {
    SchemaBuilder schema;
    std::vector<OverlayCell> values;
    for (const auto& [key, value] : cells) {
        schema.add_typed(key, OverlayType::Real);
        values.emplace_back(value);
    }
    return OverlayInfo(std::move(schema).finish(), std::move(values));
}

// Whatever their order is, and whether the snapshot is narrow or wide.
TEST(Snapshot, JoinsTheEntriesOfASymbol) {
    const Candle candle{1, 1, 1, 1, 1};
    const Symbol btc("BTC");
    std::vector<Snapshot::Entry> entries = {
        {btc, StreamId("1d"), {candle, columns({{"volume", 24}, {"funding", 3}}), Timestamp{0}}},
        {btc, StreamId("60m"), {Candle{2, 2, 2, 2, 2}, columns({{"volume", 1}}), {}}},
        {btc, StreamId("dollar"), {candle, {}, Timestamp{9}}},
        {btc, {}, {{}, columns({{"volume", 7}, {"interest", 5}}), {}}},
    };
    std::mt19937 random(3);
    for (int round = 0; round < 50; ++round) {
        std::ranges::shuffle(entries, random);
        Snapshot snapshot;
        // With the four of BTC that makes 5 or 44 entries, one width on each side of the index.
        const int others = round % 2 ? 1 : 40;
        for (int i = 0; i < others; ++i) snapshot.push(Symbol("S" + std::to_string(i)), {}, bar(i));
        for (const auto& [symbol, stream, atom] : entries) snapshot.push(symbol, stream, atom);

        const Atom* joined = snapshot.atom_of(btc);
        EXPECT_EQ(price(joined), 2.0);
        EXPECT_EQ(joined->time, Timestamp{0});
        for (const auto& [key, value] : {std::pair("volume", 1.0), {"funding", 3.0}, {"interest", 5.0}}) {
            EXPECT_EQ(std::get<double>(*joined->overlays->get_by_key(key)), value) << key;
        }
        int symbols = 0;
        snapshot.each_symbol([&](const Symbol& symbol, const Atom& atom) {
            ++symbols;
            // The same address means that the joined atom is kept by the snapshot and not made
            // anew for each caller.
            EXPECT_EQ(&atom, snapshot.atom_of(symbol));
        });
        EXPECT_EQ(symbols, others + 1);
        // The latest time of all the entries, not the 0 of the joined atom.
        EXPECT_EQ(snapshot.timed_atom()->time, Timestamp{9});
    }
}

TEST(Snapshot, HasASoleEntryAmongAnyNumberWithoutCandles) {
    Snapshot snapshot;
    // There are three outcomes: null when no entry has a candle, the entry when one has, and
    // otherwise an error with the number of those that have. At the end that is 2, though there
    // are four entries.
    EXPECT_EQ(snapshot.sole_entry(), nullptr);
    snapshot.push({}, {}, without_candle(1));
    EXPECT_EQ(snapshot.sole_entry(), nullptr);
    snapshot.push({}, {}, bar(7));
    snapshot.push({}, {}, without_candle(2));
    EXPECT_EQ(price(&snapshot.sole_entry().value()->atom), 7.0);
    snapshot.push({}, {}, bar(8));
    EXPECT_EQ(snapshot.sole_entry().error(), 2u);
}

}  // namespace
}  // namespace torvex
