#include "base/text.h"

#include <bit>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>

#include "base/numbers.h"
#include "base/unicode.h"
#include "reals.h"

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

TEST(Texts, AreQuotedWithWhatNobodySeesEscaped) {
    EXPECT_EQ(in_quotes("a \"b\" \\ \t\r\n"), R"("a \"b\" \\ \t\r\n")");
    EXPECT_EQ(in_quotes(std::string_view("\0\x1f\x7f\u0085é", 7)), R"("\0\u{1f}\u{7f}\u{85}é")");
    EXPECT_EQ(in_quotes("e\u0301 \u00A0 \u202E \uE000 \U000E0100 日本 😀"),
              R"("e\u{301} \u{a0} \u{202e} \u{e000} \u{e0100} 日本 😀")");
    EXPECT_EQ(in_quotes("\xff\xc3"), "\"\xff\xc3\"");
}

TEST(Texts, AreKnownToBeUtf8) {
    for (const char* text : {"", "plain ASCII of some length", "é", "日本 12345678 😀"})
        EXPECT_TRUE(is_utf8(text)) << text;
    // A stray byte, a character cut off, one written too long, a surrogate, and beyond the last.
    for (const char* text :
         {"\x80", "12345678\xff", "\xe6\x97", "\xc0\xaf", "\xed\xa0\x80", "\xf4\x90\x80\x80"}) {
        EXPECT_FALSE(is_utf8(text)) << text;
    }
}

TEST(Texts, AreTrimmedOfUnicodeWhiteSpace) {
    EXPECT_EQ(trimmed(" \t\u00A0\u30004h \u2003\n"), "4h");
    EXPECT_EQ(trimmed(" \u3000 "), "");
}

TEST(NumberTexts, AreReadWhole) {
    const std::pair<const char*, double> rows[] = {
        {"+5", 5},         {"5.", 5},          {".5", 0.5},         {"-1e+3", -1000},      {"1e400", infinity},
        {"-1e-400", -0.0}, {"4e-324", 4e-324}, {"-INF", -infinity}, {"infinity", infinity}};
    for (const auto& [text, value] : rows) EXPECT_EQ(parse_real(text), value) << text;
    EXPECT_TRUE(std::isnan(parse_real("NaN").value()));
    for (const char* text : {"+-5", "++5", "nan(1)", "1e", ".", " 1", "1 ", "0x10", "1,5"}) {
        EXPECT_EQ(parse_real(text).error().text(), "invalid float literal") << text;
    }
    EXPECT_EQ(parse_real("").error().text(), "cannot parse float from empty string");

    EXPECT_EQ(parse_integer<std::int64_t>("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(parse_integer<std::uint32_t>("+4294967295"), 4294967295u);
    const std::pair<const char*, const char*> refused[] = {
        {"", "cannot parse integer from empty string"},
        {"1.5", "invalid digit found in string"},
        {"+", "invalid digit found in string"},
        {"9223372036854775808", "number too large to fit in target type"},
        {"-9223372036854775809", "number too small to fit in target type"}};
    for (const auto& [text, reason] : refused)
        EXPECT_EQ(parse_integer<std::int64_t>(text).error().text(), reason);
}

TEST(Messages, TakeTheirArgumentsInOrder) {
    EXPECT_EQ(fill("{}: {} of {}", "a {} b", 2, 1.5), "a {} b: 2 of 1.5");
}

}  // namespace
}  // namespace torvex
