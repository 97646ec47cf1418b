#include "snapshot/bars_ahead.h"

#include <algorithm>
#include <cmath>

#include "snapshot/cadences.h"

namespace torvex {
namespace {

// A candle without a close is taken by itself: what it stands for depends on the bar before, and on its columns.
bool is_plain(const Atom& atom) { return !atom.candle || std::isfinite(atom.candle->close); }

bool carries_same(const Snapshot::Entry& left, const Snapshot::Entry& right) {
    const auto is_same = [&](auto Atom::*part) {
        return (left.atom.*part).has_value() == (right.atom.*part).has_value();
    };
    return left.symbol == right.symbol && left.stream == right.stream && is_same(&Atom::candle) &&
           is_same(&Atom::time) && is_plain(left.atom) && is_plain(right.atom);
}

}  // namespace

BarsAhead BarsAhead::first_of(std::span<const Snapshot> bars, std::size_t most) {
    const auto differs = [](const Snapshot& bar, const Snapshot& next) {
        return !std::ranges::equal(bar.entries(), next.entries(), carries_same);
    };
    const std::span<const Snapshot> known = bars.first(std::min(bars.size(), most));
    const auto last = std::ranges::adjacent_find(known, differs);
    return {last == known.end() ? known : known.first(last - known.begin() + 1), nullptr, nullptr};
}

bool BarsAhead::has_opened(const Symbol& symbol, const SeriesSet& read) const {
    return cadences_ && cadences_->has_longer(symbol, now(), read);
}

}  // namespace torvex
