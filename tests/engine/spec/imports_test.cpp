/*
 * Pins how imports in a written document are replaced by the files they name. Each test writes
 * small files into a temporary folder of its own, loads a text that may read just the subfolder
 * "in", and compares the written JSON or the fault. Beyond the composition itself the tests cover
 * the values handed to an imported file, the tracing of a fault back to file and line, and the
 * limits on what may be read and how large the result may grow.
 */
#include <filesystem>
#include <fstream>
#include <ranges>
#include <sys/stat.h>
#include <unistd.h>

#include "spec/document/written_text.h"
#include "spec/document_text.h"

namespace torvex {
namespace {

// GoogleTest makes a new fixture object for each test, so the files of one test are not seen by
// another.
class Imports : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp writes the unique name over the six X, so it needs a writable array and not a
        // string literal.
        char name[] = "/tmp/torvex-imports-XXXXXX";
        // Faults name resolved paths. If the temporary folder were reached through a link, an
        // unresolved root_ would not be found in them and loaded could not shorten it.
        root_ = std::filesystem::canonical(mkdtemp(name));
        std::filesystem::create_directories(root_ / "in" / "signals");
    }
    void TearDown() override { std::filesystem::remove_all(root_); }

    // The stream is a temporary, so the file is flushed and closed when the statement ends and can
    // be loaded right after. It creates no folders: the parent has to exist first.
    void write(const std::string& path, std::string_view text) { std::ofstream(root_ / path) << text; }

    // Of a document that may read what lies in "in". The folder of the test reads as "<root>".
    std::string loaded(std::string_view text) const {
        const std::string allowed = root_ / "in";
        std::string result = outcome(WrittenText(text, ImportAccess{allowed, allowed}).load("(inline)"));
        // Replaces each occurrence, as the message of a cycle names the folder three times. The
        // loop ends because the replacement does not contain the path.
        for (std::size_t at; (at = result.find(root_)) != result.npos;)
            result.replace(at, root_.string().size(), "<root>");
        return result;
    }

    std::filesystem::path root_;
};

TEST_F(Imports, PutFilesInTheirPlace) {
    // A nested path counts from the folder of the file that holds it, so levels/fast.yml is looked
    // up below in/signals. The loaded text itself counts from "in" and has to write
    // signals/levels/fast.yml.
    write("in/signals/trend.yml", "!gt [!import levels/fast.yml, !param SLOW]");
    std::filesystem::create_directories(root_ / "in" / "signals" / "levels");
    // Values given to trend.yml reach this file too: with FAST set to 3 there, the period here
    // becomes 3 without being handed on by name.
    write("in/signals/levels/fast.yml", "{ema: {period: !param FAST}}");
    EXPECT_EQ(loaded("{a: !import signals/trend.yml, b: 1}"),
              R"({"a":{"gt":[{"ema":{"period":{"param":"FAST"}}},{"param":"SLOW"}]},"b":1})");
    // The same file twice, each time with its own values. What they leave open waits for the whole document.
    EXPECT_EQ(loaded("[!import {path: signals/trend.yml, params: {FAST: 3}}, "
                     "!import {path: signals/trend.yml, params: {SLOW: !import signals/levels/fast.yml}}]"),
              R"([{"gt":[{"ema":{"period":3}},{"param":"SLOW"}]},)"
              R"({"gt":[{"ema":{"period":{"param":"FAST"}}},{"ema":{"period":{"param":"FAST"}}}]}])");
    // An object is an import only when that key stands alone; beside another key it is plain data.
    EXPECT_EQ(loaded("{import: x, other: 1}"), R"({"import":"x","other":1})");
}

// What a file declares holds for the placeholder that it is given, too.
TEST_F(Imports, HandOnPlaceholders) {
    write("in/fast.yml", "!sma {period: !param {key: DAYS, type: integer, default: 5}}");
    // The placeholder handed over takes the place of DAYS but keeps the declared integer. The
    // default of 5 is dropped, so N stays required unless it brings a default, as the 3 below
    // does.
    EXPECT_EQ(loaded("!import {path: fast.yml, params: {DAYS: !param N}}"),
              R"({"sma":{"period":{"param":{"key":"N","type":"integer"}}}})");
    EXPECT_EQ(loaded("!import {path: fast.yml, params: {DAYS: !param {key: N, default: 3}}}"),
              R"({"sma":{"period":{"param":{"default":3,"key":"N","type":"integer"}}}})");
}

TEST_F(Imports, AreFoundByTheLine) {
    write("in/exit.yml", "# when it falls\n!lt\n  lhs: close\n  rhs: !sma 5\n");
    const std::string text = "root: BTC\nlong:\n  enter: true\n  exit: !import exit.yml\n";
    const std::string allowed = root_ / "in";
    WrittenText written(text, ImportAccess{allowed, allowed});
    // The places are recorded while loading, so this has to succeed before notes_on is asked.
    ASSERT_TRUE(written.load("(inline)"));
    write("in/exit.yml", "changed since");
    const auto place = [&](const std::vector<std::string>& path) {
        Refusal fault("at fault");
        // within_key puts a key in front of the path so far, so the steps are added from the
        // innermost outwards.
        for (const std::string& step : path | std::views::reverse) fault = std::move(fault).within_key(step);
        return written.notes_on(fault).at(0);
    };
    // Nothing is written below enter, so the note keeps the full path but points at the line of
    // enter, the nearest place that exists.
    EXPECT_EQ(place({"long", "enter", "gt"}), "at long.enter.gt, line 3");
    EXPECT_EQ(place({"long", "exit", "lt", "rhs", "sma"}),
              "at long.exit.lt.rhs.sma, line 4 of " + allowed + "/exit.yml");
}

TEST_F(Imports, SayWhatIsWrong) {
    write("in/bad.yml", "a: [1");
    write("in/self.yml", "[!import other.yml]");
    write("in/other.yml", "x: !import self.yml");
    write("outside.yml", "secret");
    // The target of a link counts from the folder of the link, so this leads to the file beside
    // "in". The boundary is checked on the resolved path, and the fault therefore names
    // outside.yml.
    std::filesystem::create_symlink("../outside.yml", root_ / "in" / "link.yml");
    // The form of an import is judged before its file is touched: x does not exist, yet the rows
    // that use it complain about params and with.
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"!import 3",
         "!import takes a file path (`!import signals/breakout.yml`) or an object (`!import { path: …, params: "
         "{ … } }`), got 3"},
        {"!import {file: x}",
         "!import object form needs a string `path` field (`!import { path: signals/breakout.yml, params: { … "
         "} }`)"},
        {"!import {path: x, params: [1]}", "!import `params` must be a mapping of NAME: value, got [1]"},
        {"!import {path: x, with: 1}",
         "!import object form only recognises `path` and `params`, got unknown key `with`"},
        {"!import none.yml", "!import none.yml: reading `<root>/in/none.yml`: No such file or directory"},
        {"!import signals", "!import signals: reading `<root>/in/signals`: not a regular file"},
        {"!import bad.yml",
         "!import bad.yml: parsing `<root>/in/bad.yml`: <root>/in/bad.yml:2:1: did not find expected ',' or "
         "']' while parsing a flow sequence"},
        {"!import ../outside.yml",
         "!import ../outside.yml: `<root>/outside.yml` is outside the import root `<root>/in`"},
        {"!import link.yml", "!import link.yml: `<root>/outside.yml` is outside the import root `<root>/in`"},
        {"!import self.yml", "!import cycle: <root>/in/self.yml -> <root>/in/other.yml -> <root>/in/self.yml"},
    };
    for (const auto& row : rows) EXPECT_EQ(loaded(row.text), row.fault) << row.text;
}

TEST_F(Imports, AreRefusedWhereNoFileMayBeRead) {
    EXPECT_EQ(outcome(WrittenText("{score: {deep: [!import x.yml]}}", {}).load("(inline)")),
              "!import is disabled for this caller (no `base_dir`/filesystem access was granted)");
    EXPECT_EQ(outcome(WrittenText("{score: 1}", {}).load("(inline)")), R"({"score":1})");
}

TEST_F(Imports, ReadNoLargeFile) {
    write("in/large.yml", "");
    // Sets the length to 2^40 bytes without writing them. The refusal has to come from a bound on
    // reading, as loading it whole would exhaust memory.
    std::filesystem::resize_file(root_ / "in" / "large.yml", std::uintmax_t{1} << 40);
    EXPECT_EQ(loaded("!import large.yml"),
              "!import large.yml: reading `<root>/in/large.yml`: a document holds at most 10000000 letters");
}

TEST_F(Imports, NeverBlockOnAPipe) {
    // Opening a pipe for reading normally waits for a writer, and none comes here, so a plain open
    // would hang the test.
    ASSERT_EQ(mkfifo((root_ / "in" / "pipe.yml").c_str(), 0600), 0);
    EXPECT_EQ(loaded("!import pipe.yml"), "!import pipe.yml: reading `<root>/in/pipe.yml`: not a regular file");
}

// Thirty small files that import the next one twice, or give it their own value twice, are 2^30 values.
TEST_F(Imports, AreBoundedTogether) {
    for (int i = 0; i < 30; ++i) {
        const std::string next = std::to_string(i + 1);
        write("in/f" + std::to_string(i) + ".yml", fill("[!import f{}.yml, !import f{}.yml]", next, next));
        // fill replaces just the empty pair of braces, so the braces of the YAML around it can
        // stand as they are.
        write("in/p" + std::to_string(i) + ".yml",
              fill("!import {path: p{}.yml, params: {A: [!param A, !param A]}}", next));
    }
    write("in/f30.yml", "1");
    write("in/p30.yml", "!param A");
    // Doubling passes the limit after about twenty levels, as 2^20 is 1048576. The refusal has to
    // come during composition, before the 2^30 values exist.
    EXPECT_EQ(loaded("!import f0.yml"), "!import: the composed document holds more than 1000000 values");
    EXPECT_EQ(loaded("!import p0.yml"), "!import: the composed document holds more than 1000000 values");

    const auto nested = [](std::size_t levels, std::string_view inside) {
        return std::string(levels, '[') + std::string(inside) + std::string(levels, ']');
    };
    write("in/deep.yml", nested(200, "1"));
    // The depth counts across files: 56 levels here and 200 in the file make exactly 256, which is
    // still allowed. One more is refused although each text alone is far below the limit.
    EXPECT_EQ(loaded(nested(56, "!import deep.yml")), nested(256, "1"));
    EXPECT_TRUE(loaded(nested(57, "!import deep.yml"))
                    .starts_with("!import: the composed document nests more than 256 levels deep."));
}

}  // namespace
}  // namespace torvex
