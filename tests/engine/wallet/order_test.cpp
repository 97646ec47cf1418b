#include "wallet/order.h"

#include <gtest/gtest.h>
#include <limits>

#include "reals.h"
#include "wallet/marked_sum.h"
#include "wallet/trim.h"

namespace torvex {
namespace {

template <class T>
std::string refusal_of(std::string_view saved) {
    T value{};
    const Status status = load(*parse_json(saved), value);
    return status ? "accepted" : status.error().text();
}

TEST(SavedSide, IsItsName) {
    Side side = Side::buy;
    EXPECT_TRUE(load("Sell", side));
    EXPECT_EQ(side, Side::sell);
    EXPECT_TRUE(load(*parse_json(R"({"Buy": null})"), side));
    EXPECT_EQ(side, Side::buy);
    EXPECT_EQ(save(Side::sell).write(), R"("Sell")");
    EXPECT_EQ(refusal_of<Side>(R"("Hold")"), "unknown variant `Hold`, expected `Buy` or `Sell`");
    EXPECT_EQ(refusal_of<Side>(R"({"Buy": 1})"), "invalid type: integer `1`, expected unit variant");
    EXPECT_EQ(refusal_of<Side>("1"), "invalid type: integer `1`, expected string or map");
}

TEST(SavedSize, IsAnObjectWithOneKey) {
    Size size{};
    EXPECT_TRUE(load(*parse_json(R"({"Units": 3})"), size));
    EXPECT_EQ(size, Size::units(3));
    EXPECT_EQ(save(Size::value_fraction(0.5)).write(), R"({"ValueFraction":0.5})");
    EXPECT_EQ(refusal_of<Size>(R"("Units")"), "invalid type: unit variant, expected newtype variant");
    EXPECT_EQ(refusal_of<Size>(R"({"Units": null})"), "invalid type: null, expected f64");
    EXPECT_EQ(refusal_of<Size>(R"({"Units": 1, "ValueFraction": 2})"),
              "invalid value: map, expected map with a single key");
    EXPECT_EQ(refusal_of<Size>(R"({"Lots": 1})"),
              "unknown variant `Lots`, expected one of `Units`, `FundsFraction`, `ValueFraction`, "
              "`PositionFraction`");
}

TEST(MarkedSum, AddsTheSmallestFirstToTheStart) {
    const double large = 1e16;
    const double sum = (((100.0 - large) - 0.25) + 0.1) + large;
    EXPECT_EQ(marked_sum(100.0, std::vector{0.1, large, -0.25, -large}), sum);
    EXPECT_EQ(marked_sum(100.0, std::vector{-large, -0.25, large, 0.1}), sum);
    EXPECT_TRUE(std::isnan(marked_sum(0.0, std::vector{nan, 1.0})));
    EXPECT_TRUE(std::signbit(marked_sum(-0.0, std::vector<double>{})));
}

TEST(TrimFront, KeepsTheNewestOnceTheLogIsTwiceAsLong) {
    std::vector<int> log{1, 2, 3};
    EXPECT_EQ(trim_front(log, std::nullopt), 0);
    EXPECT_EQ(trim_front(log, 2), 0);
    log.push_back(4);
    EXPECT_EQ(trim_front(log, std::numeric_limits<std::size_t>::max()), 0);
    EXPECT_EQ(trim_front(log, 2), 2);
    EXPECT_EQ(log, (std::vector{3, 4}));
    EXPECT_EQ(trim_front(log, 0), 2);
}

}  // namespace
}  // namespace torvex
