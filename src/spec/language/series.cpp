// Which series an expression reads.
#include "base/text.h"
#include "runtime/leaves/pick.h"
#include "spec/document/root.h"
#include "spec/language/builder.h"
#include "spec/language/reader.h"

namespace torvex {
namespace {

// The stream that a `!pick` names, by its cadence or by its own name.
Result<std::optional<StreamId>> picked_stream(const std::string* freq, const std::string* stream) {
    if (freq && stream) {
        return refuse(
            "names both `freq` and `stream`; they select the same thing, so give one (`freq` for a bar "
            "cadence, `stream` for any other series id)");
    }
    // A stream's name is taken as written, while a `freq` has to parse first. Having neither is a
    // valid answer, not a failure.
    if (stream) return StreamId(*stream);
    if (!freq) return std::nullopt;
    const Result<Frequency> frequency = Frequency::from_str(*freq);
    if (!frequency) return refuse(fill("invalid frequency {}: {}", in_quotes(*freq), frequency.error().text()));
    return StreamId(*frequency);
}

// A null pointer means that the key was left out, while an empty symbol was written and is
// refused. The stream is worked out first, so its refusal wins when both are bad. With all three
// left out the selector is empty, which the callers test for.
Result<Selector> selector_of(const std::string* symbol, const std::string* freq, const std::string* stream) {
    Result<std::optional<StreamId>> picked = picked_stream(freq, stream);
    if (!picked) return std::unexpected(std::move(picked.error()));
    if (!symbol) return Selector{{}, std::move(*picked)};
    if (!symbol->empty()) return Selector{Symbol(*symbol), std::move(*picked)};
    return refuse("`symbol` is empty; give an asset name, or omit the key to read the blessed series");
}

}  // namespace

// The order of the fallbacks counts: built bars come before the symbol and the root, as no named
// series holds them, and several assets are refused before the root is looked at.
Result<Chain<Snapshot, Atom>> Builder::series(const NodePtr& source) {
    if (source) return typed<Atom>(*source);
    if (context_.reads_built_bars) return Pick();
    if (context_.symbol) return Pick::matching_or_sole({*context_.symbol, {}});
    if (!context_.ambiguous_kind.empty()) {
        return refuse(fill(
            "no `source:` and no blessed series to fall back on — a {} document holds more than one asset, so "
            "which one this reads is ambiguous. Name it explicitly, e.g. `!close { source: !pick { symbol: "
            "BTCUSDT } }`",
            context_.ambiguous_kind));
    }
    if (context_.root.is_null()) return Pick();

    const Result<NodePtr> root = Reader().expression(context_.root);
    if (!root) return std::unexpected(root.error());
    if ((*root)->tag().name == "pick") {
        const auto text = [&](std::string_view field) { return (*root)->scalar(field).text(); };
        Result<Selector> selector = selector_of(text("symbol"), text("freq"), text("stream"));
        if (!selector) return std::unexpected(std::move(selector.error()));
        return selector->is_empty() ? Pick() : Pick::matching_or_sole(std::move(*selector));
    }
    // Only this copy loses the root, so an expression within the root that has no `source` ends at
    // the null check above. With the root kept it would come back here and read it again without
    // end.
    BuildContext context = context_;
    context.root = {};  // what the root itself reads is no root's
    return Builder(std::move(context)).typed<Atom>(**root);
}

// What names nothing reads the root, and what names a stream alone that stream of the root's symbol.
Result<Chain<Snapshot, Atom>> Builder::picked(const std::string* symbol, const std::string* freq,
                                              const std::string* stream) {
    Result<Selector> selector = selector_of(symbol, freq, stream);
    if (!selector) return std::unexpected(std::move(selector.error()));
    // This comes before the check for built bars, so a pick without keys still reads the bar
    // inside `inner`.
    if (selector->is_empty()) return series({});
    if (context_.reads_built_bars) {
        return refuse(
            "a bar that is built from others belongs to no series that could be named: leave `source` out to read "
            "it, or read the other series outside of `inner`");
    }
    if (selector->symbol) return Pick::matching(std::move(*selector));
    const std::set<std::string> symbols = picked_symbols(context_.root);
    // Exactly one symbol in the root wins over the context's. With none or several the context's
    // is taken, which may be unset, and then the stream alone selects.
    selector->symbol = symbols.size() == 1 ? Symbol(*symbols.begin()) : context_.symbol;
    return Pick::matching_or_sole(std::move(*selector));
}

// Without a `source` neither the context's symbol nor the root is looked at, unlike in `series`.
// Over built bars even an explicit `source` is refused, as that check comes first.
Result<Chain<Snapshot, Atom>> Builder::clock(const NodePtr& source) {
    if (context_.reads_built_bars) return refuse("a bar that is built from others has no time");
    return source ? series(source) : PickTimed();
}

}  // namespace torvex
