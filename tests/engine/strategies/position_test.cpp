#include "strategies/position.h"

#include "rules.h"

namespace torvex {
namespace {

// "2: entry 100, from 99 to 104", or "0".
std::string told(const Joint<Position>& position) {
    const Snapshot bar;
    const MaybeReal entry = entry_of(position)->update(bar), trough = trough_of(position)->update(bar),
                    peak = peak_of(position)->update(bar);
    std::string text = plain(position->size);
    if (entry) text += ": entry " + plain(*entry);
    if (trough) text += ", from " + plain(*trough) + " to " + plain(*peak);
    return text;
}

TEST(Position, KeepsTheFirstPriceAndTheExtremesSince) {
    const struct {
        std::vector<std::pair<double, double>> fills;  // units and price
        const char* position;
        const char* on_the_bar;
        const char* on_the_next;
    } cases[] = {
        {{}, "0", "0", "0"},
        {{{2, 100}}, "2: entry 100", "2: entry 100, from 100 to 100", "2: entry 100, from 99 to 104"},
        {{{-2, 100}}, "-2: entry 100", "-2: entry 100, from 100 to 100", "-2: entry 100, from 99 to 104"},
        {{{2, 100}, {1, 110}, {-1, 90}},
         "2: entry 100",
         "2: entry 100, from 100 to 100",
         "2: entry 100, from 99 to 104"},
        {{{2, 100}, {-3, 105}},
         "-1: entry 105",
         "-1: entry 105, from 105 to 105",
         "-1: entry 105, from 99 to 105"},
        {{{2, 100}, {-2 + 5e-9, 105}}, "0", "0", "0"},
    };
    for (const auto& [fills, before, on_the_bar, on_the_next] : cases) {
        const Joint<Position> position;
        for (const auto& [units, price] : fills) position->apply(filled(btc, units, price));
        EXPECT_EQ(told(position), before);
        position->update(bar(101, 104, 99, 103));
        EXPECT_EQ(told(position), on_the_bar);
        position->update(bar(103, 200, 1, 103));
        EXPECT_EQ(told(position), on_the_next);
    }
}

TEST(Position, PassesOverPricesThatAreNone) {
    const Joint<Position> position;
    position->apply(filled(btc, 1, 100));
    for (const double missing : {nan, infinity}) position->update(bar(missing, missing, -missing, missing));
    position->update(flat(100));
    EXPECT_EQ(told(position), "1: entry 100, from 100 to 100");
}

TEST(Position, IsLoadedWholeOrNotAtAll) {
    Joint<Position> position;
    position->apply(filled(btc, 1, 100));
    EXPECT_EQ(position.load(*parse_json(R"({"entry":100})")).error().text(), "position: missing field `size`");
    EXPECT_EQ(position.load(*parse_json(R"({"size":2,"peak":"x"})")).error().text(),
              R"(position: invalid type: string "x", expected f64)");
    EXPECT_EQ(told(position), "1: entry 100");
    EXPECT_TRUE(position.load(*parse_json(R"({"size":2})")));
    position->apply(filled(btc, 1, 110));
    EXPECT_EQ(told(position), "3: entry 110");
}

}  // namespace
}  // namespace torvex
