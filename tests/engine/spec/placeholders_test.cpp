/*
 * Pins what becomes of placeholders in a document: a given value, a default, a refusal, or a hole
 * left open for a check. Most tests parse a short YAML text, bind or fill it, and compare the
 * written JSON or the fault as text. The later ones look at the values themselves, to see which
 * parts are shared with the input, and at the record of holes. That record gathers the uses of
 * each open placeholder first and judges afterwards whether they agree.
 */
#include "spec/document/placeholders.h"

#include <cmath>

#include "spec/document_text.h"

namespace torvex {
namespace {

// Comparing written JSON keeps types apart: the string "5" shows its quotes and the number 5 does
// not. Text that is no valid YAML throws in document, so it cannot pass for a refusal by the
// binding.
std::string bound(std::string_view text, const Params& params = {}) {
    return outcome(bind_params(document(text), params));
}

TEST(Placeholders, TakeValuesAndDefaults) {
    // N is supplied as null, which differs from not being supplied: it beats the default of 1 and
    // passes the declared integer.
    const Params params{{"X", 20}, {"T", Json::List{1, "a"}}, {"N", nullptr}};
    // A default is fitted to the declared type as well, so 5 becomes the string "5". A placeholder
    // inside a default is put in as it stands and not bound in turn. An object with a further key
    // such as note is plain data.
    const struct {
        const char *text, *value;
    } rows[] = {
        {"!param X", "20"},
        {"[!param X, {a: !param T}]", R"([20,{"a":[1,"a"]}])"},
        {"!param {key: Y, default: 5, type: string}", R"("5")"},
        {"!param {key: Y, default: null, type: symbol}", "null"},
        {"!param {key: N, default: 1, type: integer}", "null"},
        {"!param {key: Y, default: !param X}", R"({"param":"X"})"},
        {"{param: X, note: 1}", R"({"note":1,"param":"X"})"},
        {"!slot SYM", R"({"slot":"SYM"})"},
    };
    for (const auto& row : rows) EXPECT_EQ(bound(row.text, params), row.value) << row.text;
}

TEST(Placeholders, OfTemplatesTakeWords) {
    const auto filled = [](std::string_view text) {
        // The words are made plain only after the slots are filled, so the rows can compare
        // ordinary JSON.
        const Result<Json> tree = fill_slots(document(text), {{"SYM", "max"}, {"N", 2}});
        return tree ? with_plain_words(*tree).write() : tree.error().text();
    };
    // The object with slot and note is data because of its second key, yet the slot inside it is
    // still filled with 2. A supplied value has to fit the declared type: "max" is refused where
    // an integer is declared.
    const struct {
        const char *text, *value;
    } rows[] = {
        {"[!slot SYM, {a: !slot N}]", R"(["max",{"a":2}])"},
        {"{slot: SYM, note: !slot N}", R"({"note":2,"slot":"SYM"})"},
        {"!slot {key: K, default: 3, type: integer}", "3"},
        {"!slot {key: SYM, type: integer}",
         R"(slot `SYM` is declared `integer`, but "max" is not a whole number)"},
        {"!slot K", "slot `K` was not supplied by the driver (add a `default:` to make it optional)"},
        {"!slot {default: 3}", "`slot` needs a string `key`"},
    };
    for (const auto& row : rows) EXPECT_EQ(filled(row.text), row.value) << row.text;
}

// As null it would say that there is no value, and the size of a position would be the whole account.
TEST(Placeholders, RefuseNumbersThatAreNotFinite) {
    const Params params{{"X", number_param(std::nan(""))},
                        {"L", Json::List{1, number_param(-INFINITY)}},
                        {"Y", number_param(2)}};
    EXPECT_EQ(bound("!param X", params), "parameter `X` is NaN, which no document can hold");
    // The search goes into lists, and a default does not stand in for a supplied value that is
    // refused.
    EXPECT_EQ(bound("!param {key: L, default: 1}", params),
              "parameter `L` is -inf, which no document can hold");
    // number_param keeps a double, so a 2 is written as 2.0.
    EXPECT_EQ(bound("!param Y", params), "2.0");
}

TEST(Placeholders, FitTheirDeclaredType) {
    const auto as = [](const char* type, const Json& value) {
        return bound(fill("!param {key: X, type: {}}", type), {{"X", value}});
    };
    const std::string refused = "parameter `X` is declared ";
    // Spaces around a number are ignored, while further down the text of a frequency keeps them.
    EXPECT_EQ(as("integer", " 42 "), "42");
    EXPECT_EQ(as("integer", "+7"), "7");
    EXPECT_EQ(as("integer", "1e3"), "1000");
    EXPECT_EQ(as("integer", 3.0), "3");
    // 2^63 is one more than a signed 64-bit integer can hold and comes out as the largest one.
    // 1e19 is refused in the loop below.
    EXPECT_EQ(as("integer", 0x1p63), "9223372036854775807");
    // A bool does not count as 1, and "inf" does not count as whole.
    for (const Json& value : {Json(3.5), Json("3.5"), Json("inf"), Json(true), Json(1e19)}) {
        EXPECT_EQ(as("integer", value), refused + "`integer`, but " + value.write() + " is not a whole number");
    }
    // Text becomes a floating-point number, so "3" turns into 3.0, while a value that is already
    // an integer stays one, as the 7 does.
    EXPECT_EQ(as("numeric", "3"), "3.0");
    EXPECT_EQ(as("numeric", 7), "7");
    EXPECT_EQ(as("numeric", "nan"), refused + "`numeric`, but \"nan\" is not a number");
    EXPECT_EQ(as("bool", "true"), "true");
    EXPECT_EQ(as("bool", "True"), refused + "`bool`, but \"True\" is not one (write `true` or `false`)");
    EXPECT_EQ(as("symbol", 2.5), "\"2.5\"");
    EXPECT_EQ(as("frequency", " 1h "), "\" 1h \"");
    // The 5 is turned into text first and then judged as a bar cadence, which is why the message
    // shows it in quotes.
    EXPECT_EQ(
        as("frequency", 5),
        refused + "`frequency`, but \"5\" is not a bar cadence (`5`: expected `N<unit>` (unit m/h/d/w/M))");
    // A list cannot become text at all, so the fault names string, the step that failed, and not
    // the declared frequency. Long values are cut short in the message.
    EXPECT_EQ(as("frequency", Json::List(20, "abc")),
              refused + R"(`string`, but ["abc","abc","abc","abc","abc","abc","abc","… is not one)");
    // The 39 letters and the first é are kept and the second gives way to the ellipsis. An é takes
    // two bytes in UTF-8, so this shows that the cut falls between letters.
    EXPECT_EQ(as("numeric", fill("{}éé", std::string(39, 'x'))),
              refused + fill("`numeric`, but \"{}é…\" is not a number", std::string(39, 'x')));
}

TEST(Placeholders, SayWhatIsWrong) {
    // No values are given here, so X is missing in each row that names it. The faults of a body
    // are reported nonetheless, which means that it is checked before the value is looked up.
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"!param X", "parameter `X` is not set (pass `--params X=…` or add a `default`)"},
        {"!param [A]", "`param` expects a key name or a `{ key: NAME }` object"},
        {"!param {key: 5}", "`param` needs a string `key`"},
        {"!param {key: X, typ: integer, wat: 1}",
         "`param` `X` has an unknown key `typ` — a placeholder body takes `key`, `default` and `type`"},
        {"!param {key: X, type: Integer}",
         "`param` `X` has an unknown `type: Integer` — expected one of `string`, `numeric`, `bool`, `integer`, "
         "`symbol`, `frequency`, or null for the default heuristics"},
        {"!param {key: X, type: 3}",
         "`param` `X` declares `type: 3`, which has to be a name (`string`, `numeric`, `bool`, `integer`, "
         "`symbol`, `frequency`)"},
        {"{a: [!undefined]}",
         "`!undefined` is a check-time placeholder — `torvex check` accepts it so the rest of the document can "
         "be validated, but a value has to be supplied before the spec can run"},
    };
    for (const auto& row : rows) EXPECT_EQ(bound(row.text), row.fault) << row.text;
}

TEST(Placeholders, LeaveHolesInACheck) {
    Holes holes;
    // Here a missing value leaves a hole and does not end the binding. A itself is supplied, so 7
    // is put in beside the hole.
    const Json checked = *bind_params_for_check(
        document("{long: {entry: !gt [!undefined, !param A]}, n: !param {key: N, type: integer}, "
                 "m: !param {key: M, default: 2.0, type: integer}}"),
        {{"A", 7}}, holes);
    // An undefined placeholder has no name, so its hole is known by its place in the document.
    EXPECT_EQ(checked["long"]["entry"]["gt"], (Json::List{hole(Origin::undefined, "long.entry.gt.[0]"), 7}));
    EXPECT_EQ(checked["n"], hole(Origin::param, "N"));
    // M has a default and leaves no hole; the declared integer turns 2.0 into 2.
    EXPECT_EQ(checked["m"], Json(2));
    // Guards the next line, which needs a first finding. That one belongs to N, the only hole with
    // a declared type.
    ASSERT_EQ(holes.findings().size(), 2u);
    EXPECT_EQ(holes.findings().begin()->second.declared, ParamType::integer);
}

TEST(Placeholders, CopyOnlyWhatHoldsThem) {
    const Json value = document("{a: {x: !param X}, b: {c: [1, 2]}, d: [{e: 1}, !param X]}");
    const Json given = *bind_params(value, {{"X", 1}});
    // Compares the objects themselves and not their contents: a branch without placeholders has to
    // be shared with the input.
    EXPECT_EQ(given["b"].object(), value["b"].object());
    // The list is rebuilt because of its second element, but the first one is still shared.
    EXPECT_EQ((*given["d"].list())[0].object(), (*value["d"].list())[0].object());
    EXPECT_EQ(given["a"]["x"], Json(1));
}

TEST(Holes, AreRefusedWhereTheirPlacesContradict) {
    using enum Demand;
    // A null fault means that the uses agree. The declaration goes first: numeric clashes with the
    // list and is named. A declared string allows both a symbol and a frequency, so there the two
    // uses are held against each other.
    const struct {
        std::optional<ParamType> declared;
        std::vector<Demand> used;
        const char* fault;
    } rows[] = {
        {{}, {number, symbol}, "`X` is used as number and as symbol"},
        {{}, {string, symbol, expression}, nullptr},
        {{}, {number, number}, nullptr},
        {ParamType::integer, {number}, nullptr},
        {ParamType::integer, {symbol}, "`X` is declared `integer` but used where a symbol is required"},
        {ParamType::string, {symbol, frequency}, "`X` is used as symbol and as frequency"},
        {ParamType::frequency, {string}, nullptr},
        {ParamType::numeric, {number, list}, "`X` is declared `numeric` but used where a list is required"},
    };
    for (const auto& row : rows) {
        Holes holes;
        holes.leave_open(Origin::param, "X", row.declared);
        for (const Demand demand : row.used) {
            holes.demand({Origin::param, "X"}, demand);
            holes.demand({Origin::undefined, "long"}, demand);  // is never at fault
        }
        // Judged only after the demands are gathered, since a clash may arise from the last one.
        const Status status = holes.refuse_contradictions();
        if (!row.fault) {
            EXPECT_TRUE(status) << status.error().text();
        } else {
            EXPECT_EQ(
                status.error().text(),
                fill(
                    "contradictory placeholder types: {}. No single placeholder value can satisfy the document "
                    "as written — correct the declaration, or use a separate placeholder name per position.",
                    row.fault));
        }
    }
}

}  // namespace
}  // namespace torvex
