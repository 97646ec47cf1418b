#include "base/json.h"

#include <gtest/gtest.h>

namespace torvex {
namespace {

TEST(Json, WritesWhatItReads) {
    const struct {
        const char *text, *written;
    } rows[] = {
        {" null ", "null"},
        {"[true,false,[],{}]", "[true,false,[],{}]"},
        {R"({"b":1,"a":{"c":[1.5,-2]}})", R"({"a":{"c":[1.5,-2]},"b":1})"},
        {"[3,3.0,-3,1e2]", "[3,3.0,-3,100.0]"},
        {"[18446744073709551615,-9223372036854775808]", "[18446744073709551615,-9223372036854775808]"},
        {"18446744073709551616", "1.8446744073709552e19"},
        {R"("\u00e9\u0001\n\"\\\/")", R"("é\u0001\n\"\\/")"},
    };
    for (const auto& row : rows) {
        const auto value = parse_json(row.text);
        ASSERT_TRUE(value) << row.text << ": " << value.error().text();
        EXPECT_EQ(value->write(), row.written);
        EXPECT_EQ(value->unshared(), *value);
    }
}

TEST(Json, RefusesWhatIsNoJson) {
    for (const char* text : {"", "{", "[1,]", "01", "nan", "1e999", "'a'", "[1] 2", "\"\xff\""}) {
        EXPECT_FALSE(parse_json(text)) << text;
    }
    EXPECT_EQ(parse_json(R"({"a":1,"b":{"a":2,"a":3}})").error().text(), "duplicate field `a`");
}

TEST(Json, RefusesADepthThatCouldNotBeWalked) {
    const auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    const auto deep = parse_json(nested(5000));
    ASSERT_TRUE(deep);
    EXPECT_EQ(deep->write(), nested(5000));
    EXPECT_EQ(parse_json(nested(5001)).error().text(), "recursion limit exceeded");
    EXPECT_FALSE(parse_json(std::string(10'000'000, '[')));
}

TEST(Json, KeepsWholeNumbersApartFromReals) {
    EXPECT_NE(Json(3), Json(3.0));
    EXPECT_EQ(Json(3), Json(3u));
    EXPECT_EQ(Json(std::numeric_limits<double>::infinity()), Json());
    EXPECT_EQ(parse_json(R"({"a":[1,"x"]})"), Json(Json::Object{{"a", Json::List{1, "x"}}}));
}

}  // namespace
}  // namespace torvex
