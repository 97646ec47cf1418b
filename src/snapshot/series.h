// Which series of snapshots something goes by: what a chain reads, or what a strategy trades and reads. A bar that
// carries none of them is no bar of it, and passes it by.
#pragma once

#include "base/json.h"
#include "snapshot/snapshot.h"

namespace torvex {

// One series, as a chain picks it. A selector without a stream takes all that there is of the symbol, and an entry
// without one fits every stream. An empty selector takes the only series with a candle.
struct PickedSeries {
    Selector selector;
    bool or_sole = false;    // where nothing matches: the only series with a candle, unless it has other tags
    bool of_prices = false;  // what has none is no bar of it, such as a funding rate between two bars

    // Null where the bar lacks it, and where the selector is empty and the bar has several.
    const Atom* find(const Snapshot& bar) const {
        const bool is_whole = selector.symbol && !selector.stream;
        const Atom* atom = is_whole ? bar.atom_of(*selector.symbol) : find_in_stream(bar);
        if (!atom && or_sole) atom = sole_instead(bar);
        return atom && (of_prices ? atom->has_price() : !atom->is_blank()) ? atom : nullptr;
    }
    bool is_in(const Snapshot& bar) const;  // several count, for who reads them to refuse

    static PickedSeries prices_of(const Symbol& symbol) { return {{symbol, {}}, false, true}; }

    bool operator==(const PickedSeries&) const = default;

private:
    const Atom* find_in_stream(const Snapshot& bar) const;
    const Atom* sole_instead(const Snapshot& bar) const;
};

// Copies share the list.
class SeriesSet {
public:
    SeriesSet() = default;  // none: the constants and pulses of chains
    SeriesSet(PickedSeries series);
    explicit SeriesSet(std::vector<PickedSeries> series);  // each of them once

    // The same for many threads, which would all count their references to one list. It must not outlive this.
    SeriesSet lent() const;

    bool is_none() const { return !list_; }
    bool has_several() const { return list_ && list_->size() > 1; }
    bool is_any_in(const Snapshot& bar) const;
    bool are_all_in(const Snapshot& bar) const;
    bool reads(const Symbol& symbol) const;  // in whatever cadence
    bool has_all_of(const Symbol& symbol) const;
    bool has_prices_of(const Symbol& symbol) const;  // surely: any other may be of rates alone

    bool takes(const Snapshot::Entry& entry) const;

    // Whether an entry has another cadence than those that are read of its symbol.
    bool passes_over(const Snapshot::Entry& entry) const;

    SeriesSet of_prices() const;                      // for who reads nothing else of them
    SeriesSet prices_of(const Symbol& symbol) const;  // in those series of it that are here, or else in all
    // In the cadences in which another symbol is here; none where that is in all.
    SeriesSet prices_beside(const Symbol& other, const Symbol& symbol) const;

    SeriesSet& operator|=(const SeriesSet& other);
    std::vector<Selector> selectors() const;  // each once
    Json save() const;                        // their names

private:
    using List = std::vector<PickedSeries>;
    const List& list() const;

    std::shared_ptr<const List> list_;
};

// A state goes on with the series that have left it, and not with those of another market. Older ones name a symbol where
// only a cadence of it is read.
Status check_parameter(std::string_view name, const Json& saved, const SeriesSet& series);

}  // namespace torvex
