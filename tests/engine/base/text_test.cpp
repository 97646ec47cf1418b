#include "base/text.h"

#include <bit>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <limits>
#include <random>

namespace torvex {
namespace {

TEST(NumberTexts, HaveThreeLayouts) {
    const struct {
        double value;
        const char *plain, *debug, *json;
    } rows[] = {
        {0.0, "0", "0.0", "0.0"},
        {-0.0, "-0", "-0.0", "-0.0"},
        {1.0, "1", "1.0", "1.0"},
        {0.5, "0.5", "0.5", "0.5"},
        {-1234.5, "-1234.5", "-1234.5", "-1234.5"},
        {0.1 + 0.2, "0.30000000000000004", "0.30000000000000004", "0.30000000000000004"},
        {1e-4, "0.0001", "0.0001", "0.0001"},
        {1.5e-5, "0.000015", "1.5e-5", "0.000015"},
        {1e-5, "0.00001", "1e-5", "0.00001"},
        {9.5e-6, "0.0000095", "9.5e-6", "9.5e-6"},
        {9007199254740993.0, "9007199254740992", "9007199254740992.0", "9007199254740992.0"},
        {1e15, "1000000000000000", "1000000000000000.0", "1000000000000000.0"},
        {1e16, "10000000000000000", "1e16", "1e16"},
        {1e21, "1000000000000000000000", "1e21", "1e21"},
        {1e23, "100000000000000000000000", "1e23", "1e23"},
        {1.25e17, "125000000000000000", "1.25e17", "1.25e17"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(plain(row.value), row.plain);
        EXPECT_EQ(debug(row.value), row.debug);
        EXPECT_EQ(json(row.value), row.json);
    }
    const double infinity = std::numeric_limits<double>::infinity();
    EXPECT_EQ(plain(-infinity) + plain(infinity) + debug(std::nan("")), "-infinfNaN");
}

// The C library's own printing and reading are the judge.
TEST(NumberTexts, AreTheShortestThatReadBackAsTheSameNumber) {
    std::mt19937_64 random(3);
    for (int i = 0; i < 20'000; ++i) {
        const double value = std::bit_cast<double>(random());
        if (!std::isfinite(value)) continue;
        for (const std::string& text : {plain(value), debug(value), json(value)}) {
            ASSERT_EQ(std::strtod(text.c_str(), nullptr), value) << text;
        }
        std::string digits = debug(value).substr(0, debug(value).find('e'));
        std::erase_if(digits, [](char character) { return character < '0' || character > '9'; });
        digits = digits.substr(0, digits.find_last_not_of('0') + 1).substr(digits.find_first_not_of('0'));
        if (digits.size() < 2) continue;
        char shorter[40];
        std::snprintf(shorter, sizeof shorter, "%.*e", static_cast<int>(digits.size()) - 2, value);
        ASSERT_NE(std::strtod(shorter, nullptr), value) << debug(value) << " against " << shorter;
    }
}

TEST(Texts, AreQuotedWithTheirControlCharactersEscaped) {
    EXPECT_EQ(quoted("a \"b\" \\ \t\r\n"), R"("a \"b\" \\ \t\r\n")");
    EXPECT_EQ(quoted(std::string_view("\0\x1f\x7f\u0085é", 7)), "\"\\u{0}\\u{1f}\\u{7f}\\u{85}é\"");
}

TEST(Texts, AreTrimmedOfUnicodeWhiteSpace) {
    EXPECT_EQ(trimmed(" \t\u00A0\u30004h \u2003\n"), "4h");
    EXPECT_EQ(trimmed(" \u3000 "), "");
}

TEST(Messages, TakeTheirArgumentsInOrder) {
    EXPECT_EQ(fill("{}: {} of {}", "a {} b", 2, 1.5), "a {} b: 2 of 1.5");
}

}  // namespace
}  // namespace torvex
