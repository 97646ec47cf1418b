/*
 * Collects the series that a document names and refuses those that no bar carries. named_series
 * walks the document and turns picks into selectors, each with its written form; expect_series
 * then strikes out whatever the bars carry and reports the rest.
 */
#include "spec/document/picks.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "spec/document/root.h"

namespace torvex {
namespace {

void add(const Json& pick, std::vector<NamedSeries>& named) {
    NamedSeries series;
    std::vector<std::string> keys;
    // Also notes what was found, so the written form shows just the keys that have a text, in the
    // order they are asked for.
    const auto text = [&](std::string_view key) {
        const std::string* text = pick[key].text();
        if (text) keys.push_back(fill("{}: {}", key, *text));
        return text;
    };
    if (const std::string* symbol = text("symbol")) series.selector.symbol = Symbol(*symbol);
    if (const std::string* freq = text("freq")) {
        const auto frequency = Frequency::from_str(*freq);
        // A frequency that cannot be read sets no stream, yet stays in the written form.
        if (frequency) series.selector.stream = StreamId(*frequency);
    }
    // Comes after `freq` and so wins when both are given.
    if (const std::string* stream = text("stream")) series.selector.stream = StreamId(*stream);
    const bool is_refused = series.selector.symbol == Symbol("");  // by whoever builds it
    if (series.selector.is_empty() || is_refused) return;
    series.written = "`!pick {" + joined(keys, ", ") + "}`";
    named.push_back(std::move(series));
}

void collect(const Json& value, std::vector<NamedSeries>& named) {
    if (value["pick"].object()) add(value["pick"], named);
    if (value.list()) {
        for (const Json& item : *value.list()) collect(item, named);
    } else if (value.object()) {
        for (const auto& [key, member] : *value.object()) {
            // `meta` is passed over at every level. A root is desugared first, so that a short
            // form is searched as what it stands for.
            if (key != "meta") collect(is_root(key) ? desugared_root(member) : member, named);
        }
    }
}

bool carries(const Snapshot::Entry& entry, const Selector& wanted) {
    // Whatever the selector leaves open fits. An entry without a stream fits any cadence, but one
    // without a symbol does not fit a wanted symbol.
    return (!wanted.symbol || entry.symbol == wanted.symbol) &&
           (!wanted.stream || !entry.stream || entry.stream == wanted.stream);
}

// The tags of some bars, each once.
std::string tags_of(std::span<const Snapshot> bars) {
    constexpr std::size_t most = 20;
    std::set<std::string> tags;
    for (const Snapshot& bar : bars) {
        for (const auto& [symbol, stream, atom] : bar.entries()) {
            if (tags.size() == most) return joined(tags, ", ") + ", …";
            const std::string name = fill("`{}`", symbol ? symbol->str() : "");
            tags.insert(stream ? fill("{} at `{}`", name, stream->str()) : name);
        }
    }
    return joined(tags, ", ");
}

}  // namespace

std::vector<NamedSeries> named_series(const Json& document) {
    std::vector<NamedSeries> named;
    collect(document, named);
    return named;
}

Status expect_series(std::string_view reader, std::vector<NamedSeries> named, std::span<const Snapshot> bars) {
    for (auto bar = bars.begin(); bar != bars.end() && !named.empty(); ++bar) {
        // One bar anywhere is enough for a series. Once none is left, the remaining bars are not
        // read; without bars, every series is missing.
        std::erase_if(named, [&](const NamedSeries& series) {
            const auto is_it = [&](const Snapshot::Entry& entry) { return carries(entry, series.selector); };
            return std::ranges::any_of(bar->entries(), is_it);
        });
    }
    if (named.empty()) return {};
    std::set<std::string> missing;
    for (NamedSeries& series : named) missing.insert(std::move(series.written));
    return refuse(
        fill("the {} reads {}, which no bar carries: whatever needs that would never have a value, and the run "
             "would say nothing of it. The bars are those of {}.",
             reader, joined(missing, ", "), tags_of(bars)));
}

}  // namespace torvex
