#include "snapshot/series.h"

#include <algorithm>

#include "base/fields.h"
#include "base/lent.h"

namespace torvex {
namespace {

// Whether each name has one among the others that is the same, or that is its symbol's.
bool fit(const Json::List& names, const Json::List& others) {
    const auto are_alike = [](std::string_view name, std::string_view other) {
        return name == other || name.starts_with(std::string(other) + "@") ||
               other.starts_with(std::string(name) + "@");
    };
    return std::ranges::all_of(names, [&](const Json& name) {
        return std::ranges::any_of(others, [&](const Json& other) {
            return name.text() && other.text() && are_alike(*name.text(), *other.text());
        });
    });
}

}  // namespace

Status check_parameter(std::string_view name, const Json& saved, const SeriesSet& series) {
    const Json own = series.save();
    const bool is_same = saved.list() && fit(*saved.list(), *own.list()) && fit(*own.list(), *saved.list());
    return saved.is_null() || is_same ? Status() : refuse(changed_parameter(name, saved, own));
}

const Atom* PickedSeries::find_in_stream(const Snapshot& bar) const {
    if (selector.is_empty()) return sole_instead(bar);
    const Atom* atom = bar.find(selector);
    return atom || !selector.symbol ? atom : bar.find_untagged(*selector.symbol);
}

// The only series with prices, unless it has other tags.
const Atom* PickedSeries::sole_instead(const Snapshot& bar) const {
    const auto sole = bar.sole_entry();
    if (!sole || !*sole) return nullptr;
    const auto& [symbol, stream, atom] = **sole;
    const auto differs = [](const auto& wanted, const auto& tag) { return wanted && tag && wanted != tag; };
    if (differs(selector.symbol, symbol) || differs(selector.stream, stream)) return nullptr;
    return &bar.atom_of(**sole);
}

bool PickedSeries::is_in(const Snapshot& bar) const {
    return find(bar) || (selector.is_empty() && !bar.sole_entry());
}

SeriesSet::SeriesSet(PickedSeries series) : SeriesSet(List{std::move(series)}) {}
SeriesSet::SeriesSet(List series) {
    if (!series.empty()) list_ = std::make_shared<const List>(std::move(series));
}

const SeriesSet::List& SeriesSet::list() const {
    static const List& none = *new List;
    return list_ ? *list_ : none;
}

bool SeriesSet::is_any_in(const Snapshot& bar) const {
    return std::ranges::any_of(list(), [&](const PickedSeries& series) { return series.is_in(bar); });
}
SeriesSet SeriesSet::lent() const {
    SeriesSet lent;
    if (list_) lent.list_ = torvex::lent(*list_);
    return lent;
}

bool SeriesSet::are_all_in(const Snapshot& bar) const {
    return std::ranges::all_of(list(), [&](const PickedSeries& series) { return series.is_in(bar); });
}
bool SeriesSet::reads(const Symbol& symbol) const {
    return std::ranges::any_of(
        list(), [&](const PickedSeries& series) { return series.selector.symbol.value_or(symbol) == symbol; });
}

bool SeriesSet::has_all_of(const Symbol& symbol) const {
    return std::ranges::find(list(), Selector{symbol, {}}, &PickedSeries::selector) != list().end();
}

bool SeriesSet::has_prices_of(const Symbol& symbol) const {
    const auto is_priced = [&](const PickedSeries& series) {
        return series.of_prices && series.selector.symbol.value_or(symbol) == symbol;
    };
    return has_all_of(symbol) || std::ranges::any_of(list(), is_priced);
}

SeriesSet SeriesSet::of_prices() const {
    if (!list_) return {};
    List all = *list_;
    for (PickedSeries& series : all) series.of_prices = true;
    SeriesSet priced;
    priced.list_ = std::make_shared<const List>(std::move(all));
    return priced;
}
SeriesSet SeriesSet::prices_of(const Symbol& symbol) const {
    SeriesSet own;
    for (const PickedSeries& series : list()) {
        if (series.selector.symbol == symbol) own |= series;
    }
    return own.list_ ? own.of_prices() : PickedSeries::prices_of(symbol);
}
SeriesSet SeriesSet::prices_beside(const Symbol& other, const Symbol& symbol) const {
    SeriesSet beside;
    for (const auto& [selector, or_sole, of_prices] : list()) {
        if (selector.symbol != other) continue;
        if (!selector.stream) return {};
        beside |= PickedSeries{{symbol, selector.stream}, false, true};
    }
    return beside;
}

bool SeriesSet::takes(const Snapshot::Entry& entry) const {
    return std::ranges::any_of(list(), [&](const PickedSeries& series) {
        return series.selector.matches(entry.symbol, entry.stream);
    });
}
bool SeriesSet::passes_over(const Snapshot::Entry& entry) const {
    return entry.symbol && entry.stream && reads(*entry.symbol) && !takes(entry);
}

SeriesSet& SeriesSet::operator|=(const SeriesSet& other) {
    if (!other.list_ || list_ == other.list_) return *this;
    if (!list_) return *this = other;
    List all = *list_;
    for (const PickedSeries& series : *other.list_) {
        if (std::ranges::find(all, series) == all.end()) all.push_back(series);
    }
    if (all.size() > list_->size()) list_ = std::make_shared<const List>(std::move(all));
    return *this;
}

std::vector<Selector> SeriesSet::selectors() const {
    std::vector<Selector> selectors;
    for (const PickedSeries& series : list()) {
        if (!std::ranges::count(selectors, series.selector)) selectors.push_back(series.selector);
    }
    return selectors;
}

Json SeriesSet::save() const {
    Json::List names;
    for (const auto& [symbol, stream] : selectors()) {
        names.push_back((symbol ? symbol->str() : "") + (stream ? "@" + stream->str() : ""));
    }
    return names;
}

}  // namespace torvex
