#include "spec/document/kind.h"

#include <algorithm>

#include "spec/document/rewrite.h"

namespace torvex {

std::string_view kind_name(DocumentKind kind) {
    static constexpr std::string_view names[] = {"single", "pairs", "basket", "multi", "portfolio"};
    return names[static_cast<std::size_t>(kind)];
}

bool is_preset(const Json& document) {
    const auto* tag = sole_member(document);
    return tag && std::ranges::find(kPresets, tag->first) != std::end(kPresets);
}

DocumentKind detect_kind(const Json& document) {
    const bool is_portfolio = document.object() && document.object()->contains("children");
    return is_portfolio ? DocumentKind::portfolio : detect_embedded_kind(document);
}

DocumentKind detect_embedded_kind(const Json& strategy) {
    const Json::Object* members = strategy.object();
    if (!members || is_preset(strategy)) return DocumentKind::single;
    if (members->contains("left") && members->contains("right")) return DocumentKind::pairs;
    if (members->contains("selection")) return DocumentKind::basket;
    return members->contains("root") ? DocumentKind::single : DocumentKind::multi;
}

}  // namespace torvex
