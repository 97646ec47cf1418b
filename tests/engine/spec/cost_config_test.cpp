/*
 * Pins how cost documents are read and applied. One helper loads a parsed document into a
 * configuration and another flattens the outcome to text, so rows of a table can state success and
 * refusal alike. The later tests build on that loading: they resolve a configuration for a symbol
 * and an interval and ask the resulting legs for amounts. The last test covers the separate step
 * that rewrites a shorter dictionary into the document form and hands back JSON, not a
 * configuration.
 */
#include "spec/costs/cost_config.h"

#include <gtest/gtest.h>

namespace torvex {
namespace {

// load fills the configuration in place and reports through its Status. On failure the partly
// filled configuration is dropped and just the error travels on.
Result<CostConfig> read(const Json& document) {
    CostConfig config;
    if (Status status = load(document, config, Reading::document); !status)
        return std::unexpected(status.error());
    return config;
}

// The result of parse_json is dereferenced unchecked, so each row has to be well-formed JSON; only
// faults of meaning can be tested through here.
std::string outcome(const char* document) {
    const auto config = read(*parse_json(document));
    return config ? "read" : config.error().text();
}

// Structures may be written as objects or as lists by position, and a list may stop early. In the
// row with amount 2 the outer list holds one element, the commission leg, whose own elements are
// default, by_symbol, by_interval and scoped. A null default counts as no model.
TEST(CostConfig, ReadsObjectsAndLists) {
    for (
        const char* document : {
            "{}",
            "[]",
            R"({"meta": {"author": "me"}})",
            R"([{}, {"default": null}, [], [null]])",
            R"([[{"fixed": {"amount": 2}}, {}, {}, []]])",
            R"({"commission": {"default": "none", "by_symbol": {"": {"none": null}}}})",
            R"({"commission": {"scoped": [["BTC", "1h", "none"], {"model": "none", "freq": "", "symbol": "BTC"}]}})",
            R"({"slippage": {"default": {"bps": {"bps": 3, "stop_multiplier": null}}}})",
            R"({"carry": {"default": {"funding": {}}}})",
        }) {
        EXPECT_EQ(outcome(document), "read") << document;
    }
}

// Several rows hold two faults, which fixes the order of reading: keys are visited alphabetically
// and the first fault ends it. With a spread of 1 and a null carry, carry comes first, so null is
// reported and not the integer. Likewise alpha is named before zeta.
TEST(CostConfig, NamesTheFirstFault) {
    // The bare name of a model works just for one without fields: "none" is read, while "bps" is
    // known but refused because it needs its struct. The texts are compared whole, so a change of
    // wording in the loader has to be repeated here.
    const struct {
        const char* document;
        const char* fault;
    } rows[] = {
        {"3", "invalid type: integer `3`, expected struct CostConfig"},
        {"[{}, {}, {}, {}, null, 6]", "invalid length 6, expected fewer elements in array"},
        {R"({"spread": 1, "fees": {}})",
         "unknown field `fees`, expected one of `commission`, `spread`, `slippage`, `carry`, `meta`"},
        {R"({"spread": 1, "carry": null})", "invalid type: null, expected struct LegConfig"},
        // legs
        {R"({"spread": "none"})", R"(invalid type: string "none", expected struct LegConfig)"},
        {R"({"spread": {"zeta": 1, "by_interval": null}})", "invalid type: null, expected a map"},
        {R"({"spread": {"Default": 1}})",
         "unknown field `Default`, expected one of `default`, `by_symbol`, `by_interval`, `scoped`"},
        {R"({"spread": {"scoped": null}})", "invalid type: null, expected a sequence"},
        {R"({"spread": {"by_symbol": {"BTC": null}}})", "invalid type: null, expected string or map"},
        // scoped entries
        {R"({"spread": {"scoped": [["BTC", "1h"]]}})",
         "invalid length 2, expected struct ScopedEntry with 3 elements"},
        {R"({"spread": {"scoped": [["BTC", 60, "none", 4]]}})",
         "invalid type: integer `60`, expected a string"},
        {R"({"spread": {"scoped": [{"symbol": "BTC"}]}})", "missing field `freq`"},
        {R"({"spread": {"scoped": [{"symbol": 1, "freq": 2}]}})",
         "invalid type: integer `2`, expected a string"},
        // models
        {R"({"spread": {"default": {}}})", "invalid value: map, expected map with a single key"},
        {R"({"spread": {"default": "BPS"}})",
         "unknown variant `BPS`, expected one of `none`, `bps`, `absolute`"},
        {R"({"spread": {"default": "bps"}})", "invalid type: unit variant, expected struct variant"},
        {R"({"spread": {"default": {"bps": [5]}}})", "invalid type: sequence, expected struct variant"},
        {R"({"spread": {"default": {"none": {}}}})", "invalid type: map, expected unit"},
        {R"({"spread": {"default": {"bps": {"zeta": 1, "alpha": 1}}}})",
         "unknown field `alpha`, expected `bps`"},
        {R"({"spread": {"default": {"bps": {"bps": null}}}})", "invalid type: null, expected f64"},
        {R"({"slippage": {"default": {"volume_participation": {"exponent": 1}}}})",
         "missing field `coefficient`"},
        {R"({"commission": {"default": {"max": {"lhs": "none", "mid": 1}}}})",
         "unknown field `mid`, expected `lhs` or `rhs`"},
        {R"({"commission": {"default": {"composite": {"parts": ["none", {"fixed": {}}]}}}})",
         "missing field `amount`"},
        {R"({"carry": {"default": {"both": {"column": 1}}}})", "invalid type: integer `1`, expected a string"},
        {R"({"carry": {"default": {"both": {"colum": "x"}}}})",
         "unknown field `colum`, expected one of `column`, `rate`, `long`, `short`"},
    };
    for (const auto& row : rows) EXPECT_EQ(outcome(row.document), row.fault) << row.document;
}

// Loading has to answer deep nesting with an error of its own. The limit lies somewhere between 50
// and 2000 levels; this test does not pin the exact number.
TEST(CostConfig, BoundsTheNestingOfModels) {
    const auto nested = [](int depth) {
        // Starts from a fixed amount of 1 and wraps it from the inside outwards, so the value
        // built last is the outermost model.
        Json model = Json::Object{{"fixed", Json::Object{{"amount", 1}}}};
        for (int i = 0; i < depth; ++i) {
            model = Json::Object{{"max", Json::Object{{"lhs", std::move(model)}, {"rhs", "none"}}}};
        }
        return read(Json::Object{{"commission", Json::Object{{"default", std::move(model)}}}});
    };
    // Each level takes the larger of the inner amount and none, so the 1 from the core has to come
    // through fifty levels unchanged.
    EXPECT_EQ(nested(50)->resolve("BTC").commission.commission(100, 1), 1);
    EXPECT_EQ(nested(2000).error().text(), "commission models are nested too deeply");
}

TEST(CostConfig, TheNearestModelHolds) {
    // Each model has its own amount, so the number that comes out tells which entry was chosen.
    // The order of preference is scoped, by_symbol, by_interval, default. Of the two scoped
    // entries for BTC at 1h the later one holds, giving 6 and not 5.
    const CostConfig config = *read(*parse_json(R"({"commission": {
        "default": {"fixed": {"amount": 1}},
        "by_interval": {"1h": {"fixed": {"amount": 2}}, "60m": {"fixed": {"amount": 3}}},
        "by_symbol": {"BTC": {"fixed": {"amount": 4}}},
        "scoped": [{"symbol": "BTC", "freq": "1h", "model": {"fixed": {"amount": 5}}},
                   {"symbol": "BTC", "freq": "1h", "model": {"fixed": {"amount": 6}}},
                   {"symbol": "BTC", "freq": "4h", "model": {"fixed": {"amount": 7}}}]}})"));
    // Symbols and intervals match by their exact text. "btc" misses the entries for BTC and falls
    // to the 1h interval with 2, and "60m" finds its own 3 although it lasts as long as "1h".
    // Without an interval BTC skips the scoped entries and gets 4.
    const struct {
        const char* symbol;
        std::optional<std::string_view> interval;
        double amount;
    } rows[] = {
        {"BTC", "1h", 6},  {"BTC", "1d", 4}, {"BTC", {}, 4}, {"btc", "1h", 2},
        {"ETH", "60m", 3}, {"ETH", "1d", 1}, {"ETH", {}, 1},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(config.resolve(row.symbol, row.interval).commission.commission(100, 1), row.amount)
            << row.symbol << " " << row.interval.value_or("without an interval");
    }
    EXPECT_EQ(config.resolve("BTC").spread.half_spread(100), 0) << "a leg without models is free";
}

// An object with a single key that is no field of a leg gets wrapped under default. Other shapes
// pass through unchanged, even ones that load refuses later, such as the bare string "none". The
// key meta is refused here although a document may carry it.
TEST(CostDictionary, TakesASingleModelForALeg) {
    const struct {
        const char* dictionary;
        const char* document;
    } rows[] = {
        {"{}", "{}"},
        {R"({"commission":{"percentage":{"rate":0.5}}})",
         R"({"commission":{"default":{"percentage":{"rate":0.5}}}})"},
        {R"({"carry":{"funding":{}}})", R"({"carry":{"default":{"funding":{}}}})"},
        {R"({"spread":{"by_symbol":{}}})", R"({"spread":{"by_symbol":{}}})"},
        {R"({"spread":{"bps":{},"none":null}})", R"({"spread":{"bps":{},"none":null}})"},
        {R"({"spread":"none"})", R"({"spread":"none"})"},
        {R"({"zeta":1,"meta":1})",
         "TradingCostsConfig: unknown leg `meta` (expected commission/spread/slippage/carry)"},
        {"[]", "TradingCostsConfig expects a dict mapping (e.g. {'commission': {'percentage': ...}})"},
    };
    for (const auto& row : rows) {
        const Result<Json> document = normalize_cost_dict(*parse_json(row.dictionary));
        EXPECT_EQ(document ? document->write() : document.error().text(), row.document) << row.dictionary;
    }
}

}  // namespace
}  // namespace torvex
