/*
 * Parses YAML texts into Json and compares the written result, or the error, as one string. Tags
 * become objects with one key, aliases become copies of what they name, and mapping keys become
 * strings. Faults found in the text carry a line and a column, while values that Json cannot hold
 * are refused in a later step with a text of its own. The last test covers the limits on depth,
 * letters and values, which count what aliases expand to.
 */
#include "spec/document_text.h"

namespace torvex {
namespace {

// Hides the shared function of the same name, so that one has to be called with its namespace. The
// name passed here is what the faults begin with.
std::string outcome(std::string_view text) { return torvex::outcome(parse_yaml(text, "(inline)")); }

TEST(Yaml, BecomesAValue) {
    // Keys are sorted as strings, which puts "10" before "2". Numbers used as keys are normalised
    // first: 1.50 becomes "1.5" and 0x10 becomes "16". A key `.inf` keeps its spelling, although
    // the same scalar is refused as a value.
    const struct {
        const char *text, *value;
    } rows[] = {
        {"", "null"},
        {"b: 1\n2: x\n10: y\n", R"({"10":"y","2":"x","b":1})"},
        {R"({"json": [1, 2.5, true, null], "a":{"b":"\u00e9"}})",
         R"({"a":{"b":"é"},"json":[1,2.5,true,null]})"},
        {R"(["\ud83d\ude00", "\\ud83d\\ude00 \uD83D\uDE00!"])", R"(["😀","\\ud83d\\ude00 😀!"])"},
        {"{true: 1, 1.50: x, .inf: y, 0x10: z}", R"({".inf":"y","1.5":"x","16":"z","true":1})"},
        // tags
        {"!ema {period: 20}", R"({"ema":{"period":20}})"},
        {"!gt [!close, 3]", R"({"gt":[{"close":null},3]})"},
        {"!value \"70\"", R"({"value":"70"})"},
        {"!value 70", R"({"value":70})"},
        {"! x", R"({"!":"x"})"},
        {"[!!str 5, !!int \"5\"]", R"(["5",5])"},
        // anchors
        {"{a: &w !close, b: [*w, *w]}", R"({"a":{"close":null},"b":[{"close":null},{"close":null}]})"},
    };
    for (const auto& row : rows) EXPECT_EQ(outcome(row.text), row.value) << row.text;
}

TEST(Yaml, ReadsScalarsByTheCoreSchema) {
    // Just the listed spellings count: `Null` is null but `nULL` is a text, and `on` and `yes` are
    // texts as well. 007 is decimal 7. 18446744073709551616 is 2^64, one more than 64 bits hold,
    // so it turns into a floating-point number, and 1e-400 is too small for one and becomes 0.0.
    const struct {
        const char *scalars, *values;
    } rows[] = {
        {"[null, ~, Null, nULL, '']", R"([null,null,null,"nULL",""])"},
        {"[true, False, TRUE, on, yes, tRue]", R"([true,false,true,"on","yes","tRue"])"},
        {"[3, 3.0, -3, +3, 007, 0x1f, 0o17, 18446744073709551616]",
         "[3,3.0,-3,3,7,31,15,1.8446744073709552e19]"},
        {"[.5, 1., 1e3, -1E-2, 1e-400]", "[0.5,1.0,1000.0,-0.01,0.0]"},
        {"[4h, 1d, +-3, '3', 0x, e5, inf, nan, 1-2, .]",
         R"(["4h","1d","+-3","3","0x","e5","inf","nan","1-2","."])"},
    };
    for (const auto& row : rows) EXPECT_EQ(outcome(row.scalars), row.values);
}

TEST(Yaml, AllowsATagBeforeAClosingBracket) {
    // The bracket directly after `!close` must end the mapping and not become part of the tag.
    EXPECT_EQ(outcome("[{source: !close}, [!high], {\"a\":!low}]"),
              R"([{"source":{"close":null}},[{"high":null}],{"a":{"low":null}}])");
    // Where the same letters are part of a text, they stay as they are.
    EXPECT_EQ(outcome("é: [!a, \"!b}\", !c]\nnote: x !d} y\nblock: |\n  !e]\n"),
              R"({"block":"!e]\n","note":"x !d} y","é":[{"a":null},"!b}",{"c":null}]})");
    // The quoted keys keep their brackets and their blank, while the bare `!b}` in the same line
    // is a tag and a closing bracket.
    EXPECT_EQ(outcome("{\"!a}\": 1, \"!a }\": !b}"), R"({"!a }":{"b":null},"!a}":1})");
    // Columns are the author's.
    EXPECT_EQ(outcome("a: 1\nb: {é: !b, c: [!d]} : {c: !close}"),
              "(inline):2:21: mapping values are not allowed in this context");
}

TEST(Yaml, SaysWhereATextIsWrong) {
    // Lines and columns count from 1, and a duplicate is reported at its second occurrence. 1 and
    // "1" clash because both become the same string. An anchor cannot be used inside its own
    // value, which is not complete by then.
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"a: 1\nb:\n  - [1, 2", "(inline):4:1: did not find expected ',' or ']' while parsing a flow sequence"},
        {"a: {b: 1,\n    c: 2, b: 3}", "(inline):2:11: duplicate field `b`"},
        {"{1: a, \"1\": b}", "(inline):1:8: duplicate field `1`"},
        {"a: 1\n---\nb: 2", "(inline):2:1: a second document begins here"},
        {"a: &x [1, *x]", "(inline):1:11: no complete value is anchored as `x`"},
        {"x: .inf", "normalising YAML tags in (inline): non-finite number `inf` is not representable in JSON"},
        {"x: .nan", "normalising YAML tags in (inline): non-finite number `NaN` is not representable in JSON"},
        {"? [1, 2]\n: x",
         "normalising YAML tags in (inline): unsupported non-scalar mapping key: a list, a mapping or an "
         "alias"},
        {"~: x", "normalising YAML tags in (inline): unsupported non-scalar mapping key: null"},
    };
    for (const auto& row : rows) EXPECT_EQ(outcome(row.text), row.fault) << row.text;
    // The byte order mark is not counted: the wrong bracket is the tenth letter after it.
    EXPECT_EQ(outcome("\uFEFFa: {b: !c]"),
              "(inline):1:10: did not find expected ',' or '}' while parsing a flow mapping");
    // The first half of a surrogate pair stands for no character by itself.
    EXPECT_EQ(outcome(R"("\ud83d")"),
              "(inline):1:4: found invalid Unicode character escape code while parsing a quoted scalar");
    // The byte 0xFF cannot begin a UTF-8 sequence.
    EXPECT_EQ(outcome("a: \xff"), "(inline): invalid leading UTF-8 octet");
}

TEST(Yaml, BoundsDepthAndSize) {
    // Opens and closes that many lists, each inside the one before.
    const auto nested = [](std::size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    EXPECT_EQ(outcome(nested(257)), nested(257));  // the innermost at a depth of 256
    // The outermost list has depth 0, so the 258th bracket would be at depth 257, and that is the
    // column reported.
    EXPECT_EQ(outcome(nested(258)), "(inline):1:258: a document nests at most 256 levels");
    // An alias must give the same as its value written out, as long as the depth reached stays
    // within the limit.
    EXPECT_EQ(outcome("[&a " + nested(200) + ", [" + nested(57) + ", *a]]"),
              outcome("[" + nested(200) + ", [" + nested(57) + "," + nested(200) + "]]"));
    // The text itself nests about 200 levels, but the alias puts 200 more below the 101 around it.
    EXPECT_TRUE(
        outcome("[&a " + nested(200) + ", &b " + std::string(100, '[') + "*a" + std::string(100, ']') + "]")
            .ends_with("a document nests at most 256 levels"));

    std::string marks;  // would take minutes if each were looked at up to the end
    for (int i = 0; i < 500'000; ++i) marks += ":!";
    EXPECT_EQ(outcome("'" + marks + "'"), "\"" + marks + "\"");

    std::string keys;  // each pair of keys differs in a blank, which once made them equal, a pair at a time
    for (int i = 0; i < 20'000; ++i) keys += fill("'!a{}}': 1, '!a{} }': 2, ", i, i);
    // The blank sorts before the closing bracket, so the key written second comes first.
    EXPECT_TRUE(outcome("{" + keys + "}").starts_with(R"({"!a0 }":2,"!a0}":1,)"));

    const std::string repeated = "a: &a " + std::string(100'000, 'x') + "\nb: [*a";
    std::string letters = repeated;
    for (int i = 0; i < 100; ++i) letters += ", *a";
    // Column 397 is the 99th alias. Its copies make 99 times 100,000 letters, the anchored text
    // adds another 100,000, and the few letters besides exceed the limit of 10,000,000.
    EXPECT_EQ(outcome(letters + "]"), "(inline):2:397: a document holds at most 10000000 letters");
    // Blanks would amount to nothing but null, so here it is the length of the text itself that is
    // refused.
    EXPECT_EQ(outcome(std::string(10'000'001, ' ')), "(inline): a document holds at most 10000000 letters");

    // Each line holds the one before twice, so `a39` would expand to 2^40 ones from a text of 40
    // short lines. The limit has to stop this during the expansion.
    std::string doubled = "a0: &a0 [1, 1]\n";
    for (int i = 1; i < 40; ++i) doubled += fill("a{}: &a{} [*a{}, *a{}]\n", i, i, i - 1, i - 1);
    EXPECT_TRUE(outcome(doubled).ends_with("a document holds at most 1000000 values")) << outcome(doubled);
}

}  // namespace
}  // namespace torvex
