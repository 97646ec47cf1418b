/*
 * Tells the kind of a document from the keys at its top, and translates kinds to and from their
 * names.
 */
#include "spec/document/kind.h"

#include <algorithm>

#include "spec/document/rewrite.h"

namespace torvex {
namespace {

constexpr std::string_view kNames[] = {"single", "pairs", "basket", "multi", "portfolio"};  // as DocumentKind

}  // namespace

std::string_view kind_name(DocumentKind kind) { return kNames[static_cast<std::size_t>(kind)]; }

std::optional<DocumentKind> kind_named(std::string_view name) {
    const auto found = std::ranges::find(kNames, name);
    // The position is the kind: `basket` stands third, at 2, which is DocumentKind::basket.
    return found == std::end(kNames) ? std::nullopt : std::optional(DocumentKind(found - std::begin(kNames)));
}

bool is_preset(const Json& document) {
    const auto* tag = sole_member(document);
    return tag && std::ranges::find(kPresets, tag->first) != std::end(kPresets);
}

DocumentKind detect_kind(const Json& document) {
    // `children` is asked for first and outweighs every other key.
    const bool is_portfolio = document.object() && document.object()->contains("children");
    return is_portfolio ? DocumentKind::portfolio : detect_embedded_kind(document);
}

DocumentKind detect_embedded_kind(const Json& strategy) {
    const Json::Object* members = strategy.object();
    // Presets go before the key tests: without a `root` of their own they would read as multi.
    if (!members || is_preset(strategy)) return DocumentKind::single;
    // One side alone does not make pairs.
    if (members->contains("left") && members->contains("right")) return DocumentKind::pairs;
    if (members->contains("selection")) return DocumentKind::basket;
    return members->contains("root") ? DocumentKind::single : DocumentKind::multi;
}

}  // namespace torvex
