/*
 * Checks what is settled about a document before its expressions are read: which kind it is, which
 * root it gets if it names none, and which symbols it trades or merely reads. Default roots are
 * put in first and contain parameters, so binding has to follow to turn them into values. The
 * symbol to trade is then taken from the desugared root, while `picked_symbols` gathers the others
 * from the rest of the document.
 */
#include "spec/document/root.h"

#include "spec/document/placeholders.h"
#include "spec/document_text.h"

namespace torvex {
namespace {

TEST(DocumentKind, IsToldByTheKeysAtTheTop) {
    // Keys are matched by exact case, and one side alone does not make a pair: `{left: A}` is
    // multi. The two functions differ in the last row, where `children` decides at the top but is
    // passed over for an embedded document, leaving `left` and `right` to decide.
    const struct {
        const char* text;
        DocumentKind kind, embedded;
    } rows[] = {
        {"BTC", DocumentKind::single, DocumentKind::single},
        {"{}", DocumentKind::multi, DocumentKind::multi},
        {"!buy_and_hold {}", DocumentKind::single, DocumentKind::single},
        {"{buy_and_hold: {}, root: BTC}", DocumentKind::single, DocumentKind::single},
        {"{Buy_and_hold: {}}", DocumentKind::multi, DocumentKind::multi},
        {"{left: A}", DocumentKind::multi, DocumentKind::multi},
        {"{left: A, right: B, root: C}", DocumentKind::pairs, DocumentKind::pairs},
        {"{selection: 1, root: C}", DocumentKind::basket, DocumentKind::basket},
        {"{children: [], left: A, right: B}", DocumentKind::portfolio, DocumentKind::pairs},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(detect_kind(document(row.text)), row.kind) << row.text;
        EXPECT_EQ(detect_embedded_kind(document(row.text)), row.embedded) << row.text;
    }
}

TEST(Root, IsWhatTheRunNamesWhereTheDocumentNamesNone) {
    // The default root must be in place before the parameters are bound, or SYMBOL and FREQ would
    // have nothing to fill. Left unset they become null instead of an error.
    const auto loaded = [](const char* text, DocumentKind kind, const Params& params = {}) {
        return *bind_params(with_default_roots(document(text), kind), params);
    };
    using enum DocumentKind;
    EXPECT_EQ(loaded("{}", single)["root"].write(), R"({"pick":{"freq":null,"symbol":null}})");
    // A preset keeps its root inside its own body, so the default goes there and not beside the
    // tag.
    EXPECT_EQ(loaded("!buy_and_hold {}", single, {{"SYMBOL", "BTC"}, {"FREQ", "4h"}}).write(),
              R"({"buy_and_hold":{"root":{"pick":{"freq":"4h","symbol":"BTC"}}}})");
    // The side that is written stays as it is, and the missing one takes its symbol from RIGHT.
    EXPECT_EQ(loaded("{left: A}", pairs, {{"RIGHT", "B"}}).write(),
              R"({"left":"A","right":{"pick":{"freq":null,"symbol":"B"}}})");
    EXPECT_EQ(loaded("", single), loaded("{}", single));
    // An own root stays, and so does what can have none.
    for (const char* text : {"{root: BTC}", "[]", "{buy_and_hold: 1}"}) {
        EXPECT_EQ(loaded(text, single), document(text));
    }
    EXPECT_EQ(loaded("{}", multi), document("{}"));
    // Not bound here, since WHOLE has no value and binding it would fail.
    EXPECT_EQ(with_default_roots(document("!param WHOLE"), single), document("!param WHOLE"));
}

TEST(Root, TradesOneSymbol) {
    // Gives the symbol or the text of the refusal, which names the key it was asked about.
    const auto symbol = [](const char* root, const RootKey& key) {
        const auto found = sole_symbol(desugared_root(document(root)), key, "pairs");
        return found ? *found : found.error().text();
    };
    EXPECT_EQ(symbol("BTC", kRoot), "BTC");
    EXPECT_EQ(
        symbol("!pick {}", kLeft),
        "`left:` names no symbol, so there is nothing to trade or to slice the input by — write one (`left: "
        "BTCUSDT`), or pass `--params LEFT=…`");
    // The hint about a single-series input belongs to `root`; the text for `left` above ends
    // without it.
    EXPECT_TRUE(
        symbol("!pick {}", kRoot)
            .ends_with("`--params SYMBOL=…`, or run against a single-series input, whose sole symbol the CLI "
                       "fills in"));
    // ETH is named twice but counts once, and the names are listed in sorted order.
    EXPECT_EQ(symbol("[!pick {symbol: ETH}, !pick {symbol: BTC}, !pick {symbol: ETH}]", kRoot),
              "`root:` names 2 symbols (`BTC`, `ETH`); a pairs document trades one there");
}

TEST(Root, IsNoneOfTheFurtherSymbolsThatADocumentReads) {
    const Json value = document(
        "{root: !pick {symbol: A}, meta: !pick {symbol: F}, long: {enter: !gt [!close {source: !pick {symbol: C}}, "
        "!sharpe {strategy: {left: !pick {symbol: D}, x: !pick {symbol: B}}}]}, s: !pick E}");
    // A, F and D are left out because they stand under a root, a `meta` and a `left`, the last one
    // in a nested strategy. B is in that same strategy but under another key, so it counts. E is
    // the whole body of its `!pick` and not a `symbol` field.
    EXPECT_EQ(picked_symbols(value), (std::set<std::string>{"B", "C"}));
}

TEST(MentionsTag, LooksEverywhere) {
    const Json value = document("{long: {enter: [1, {'!get': {key: x}}]}}");
    EXPECT_TRUE(mentions_tag(value, "get"));
    // `x` occurs as a text and not as a tag, so it does not count.
    EXPECT_FALSE(mentions_tag(value, "x"));
}

}  // namespace
}  // namespace torvex
