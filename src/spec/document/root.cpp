/*
 * Gives a document the roots that its author left out, and finds the symbol that a root trades.
 * The added picks take symbol and frequency from placeholders with a null default, so binding them
 * without a value leaves null and does not fail. A symbol that stayed null is noticed by
 * sole_symbol, which counts only texts. A root that is a bare symbol has to go through
 * desugared_root first, because the search looks only at picks.
 */
#include "spec/document/root.h"

#include "base/text.h"
#include "spec/document/placeholders.h"
#include "spec/document/rewrite.h"

namespace torvex {
namespace {

// A placeholder whose value may be left out.
Json optional_param(std::string_view name, std::string_view type) {
    return Json::Object{{"param", Json::Object{{"key", name}, {"default", nullptr}, {"type", type}}}};
}

// A document that is itself a placeholder, or not decided yet, has no place for a root.
bool is_open(const Json& document) {
    const auto* tag = sole_member(document);
    return tag && (tag->first == "param" || tag->first == "undefined");
}

Json with_roots(const Json& document, std::initializer_list<RootKey> keys) {
    // A root added to `{param: X}` would give it a second key, and sole_member would no longer see
    // a placeholder.
    if (!document.object() || is_open(document)) return document;
    Json::Object members = *document.object();
    // try_emplace keeps a root that the document already has, even one written as null.
    for (const RootKey& root : keys) members.try_emplace(std::string(root.key), root.default_tree());
    return members;
}

void collect_symbols(const Json& value, std::set<std::string>& symbols) {
    if (value.list()) {
        for (const Json& item : *value.list()) collect_symbols(item, symbols);
    } else if (value.object()) {
        // A symbol that is still a placeholder is an object and not a text, so it does not count.
        if (const std::string* symbol = value["pick"]["symbol"].text()) symbols.insert(*symbol);
        for (const auto& [key, member] : *value.object()) {
            // Leaves out roots and `meta` at any depth. To get a root's own symbols, pass the
            // root's value, as sole_symbol does.
            if (!is_root(key) && key != "meta") collect_symbols(member, symbols);
        }
    }
}

}  // namespace

Json RootKey::default_tree() const {
    return Json::Object{{"pick", Json::Object{{"symbol", optional_param(symbol_param, "symbol")},
                                              {"freq", optional_param(kFrequencyParam, "frequency")}}}};
}

Json with_default_roots(const Json& document, DocumentKind kind) {
    if (document.is_null()) return with_default_roots(Json::Object(), kind);  // nothing is written at all
    if (kind == DocumentKind::pairs) return with_roots(document, {kLeft, kRight});
    if (kind != DocumentKind::single) return document;
    if (!is_preset(document)) return with_roots(document, {kRoot});
    const auto& [name, body] = *sole_member(document);
    // The root goes into the body: beside the preset's name it would be a second key, and the
    // object would no longer have a sole member.
    return Json::Object{{name, with_roots(body, {kRoot})}};
}

Json desugared_root(const Json& root) {
    return root.text() ? Json(Json::Object{{"pick", Json::Object{{"symbol", root}}}}) : root;
}

std::set<std::string> picked_symbols(const Json& value) {
    std::set<std::string> symbols;
    collect_symbols(value, symbols);
    return symbols;
}

Result<std::string> sole_symbol(const Json& root, const RootKey& key, std::string_view description) {
    const std::set<std::string> symbols = picked_symbols(root);
    // Two picks of BTCUSDT make a set of one and pass, while BTCUSDT and ETHUSDT make two and are
    // refused below.
    if (symbols.size() == 1) return *symbols.begin();
    if (symbols.empty()) {
        return std::unexpected(
            Refusal(
                fill("`{}:` names no symbol, so there is nothing to trade or to slice the input by — write one "
                     "(`{}: BTCUSDT`), or pass `--params {}=…`{}",
                     key.key, key.key, key.symbol_param,
                     key.is_found_in_input
                         ? ", or run against a single-series input, whose sole symbol the CLI fills in"
                         : ""))
                .noting(params_in_python(key.symbol_param)));
    }
    return refuse(fill("`{}:` names {} symbols (`{}`); a {} document trades one there", key.key, symbols.size(),
                       joined(symbols, "`, `"), description));
}

}  // namespace torvex
