#include "montecarlo/reordered_market.h"

#include <algorithm>
#include <map>

namespace torvex {
namespace {

// Whether a path can go on from the bar's close. Else the bar is left as it is, and the path waits.
bool leads_on(const std::optional<Candle>& bar) {
    return bar && std::isfinite(bar->close) && bar->close != 0.0;
}

// How many bars are made at once: few of a wide market, which would not stay in the processor's cache.
std::size_t slice_of(std::span<const Snapshot> bars) {
    const std::size_t width = bars.empty() ? 1 : std::max<std::size_t>(bars.front().size(), 1);
    return std::clamp<std::size_t>(4 * kSlice / width, 1, kSlice);
}

}  // namespace

ReorderedMarket::ReorderedMarket(std::span<const Snapshot> bars) : bars_(bars) {
    std::map<std::pair<std::string_view, std::string_view>, std::size_t> places;
    std::vector<double> closes;  // the last of each series; 0 before the first
    for (const Snapshot& bar : bars) {
        first_step_.push_back(steps_.size());
        for (const auto& [symbol, stream, atom] : bar.entries()) {
            const std::pair texts(symbol ? std::string_view(symbol->str()) : "",
                                  stream ? std::string_view(stream->str()) : "");
            const auto [place, is_new] = places.try_emplace(texts, series_.size());
            const std::size_t series = place->second;
            if (is_new) {
                series_.push_back({{symbol, stream}, 0.0});
                closes.push_back(0.0);
            }
            steps_.push_back({series, 1.0});
            if (!leads_on(atom.candle)) continue;
            const double before = std::exchange(closes[series], atom.candle->close);
            if (before == 0.0) {
                series_[series].first_close = atom.candle->close;
            } else {
                steps_.back().growth = atom.candle->close / before;
            }
        }
    }
}

ReorderedBars::ReorderedBars(const ReorderedMarket& market, std::span<const std::uint64_t> order)
    : market_(market), order_(order), made_(slice_of(market.bars_)) {
    for (const auto& [tags, first_close] : market.series_) {
        // With a text of its own, or all threads would count their references to one.
        tags_.push_back({tags.symbol, std::nullopt});
        if (tags.stream) tags_.back().stream = StreamId(tags.stream->str());
        closes_.push_back(first_close);
    }
}

BarsAhead ReorderedBars::next() {
    const BarsAhead bars = known_.next();
    if (!bars.empty() || bar_ == order_.size()) return bars;
    const std::span<Snapshot> made(made_.data(), std::min(made_.size(), order_.size() - bar_));
    for (Snapshot& bar : made) make(bar);
    known_.restart(made);
    return known_.next();
}

void ReorderedBars::make(Snapshot& bar) {
    const Atom* timed = market_.bars_[bar_].timed_atom();
    const std::optional<Timestamp> time = timed ? timed->time : std::nullopt;
    const std::uint64_t source = order_[bar_++];
    const std::vector<Snapshot::Entry>& entries = market_.bars_[source].entries();
    const ReorderedMarket::Step* step = &market_.steps_[market_.first_step_[source]];

    // Each bar takes the place of an earlier one, whose tags are mostly the same.
    std::vector<Snapshot::Entry>& made = bar.own_entries();
    made.resize(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i, ++step) {
        const Selector& tags = tags_[step->series];
        if (made[i].symbol != tags.symbol) made[i].symbol = tags.symbol;
        if (made[i].stream != tags.stream) made[i].stream = tags.stream;
        made[i].atom = moved(entries[i].atom, *step, time);
    }
}

Atom ReorderedBars::moved(const Atom& atom, const ReorderedMarket::Step& step, std::optional<Timestamp> time) {
    Atom moved{.candle = atom.candle, .overlays = atom.overlays, .time = time};
    if (!leads_on(atom.candle)) return moved;
    const Candle& bar = *atom.candle;
    const double close = closes_[step.series] *= step.growth;
    moved.candle = {close * (bar.open / bar.close), close * (bar.high / bar.close),
                    close * (bar.low / bar.close), close, bar.volume};
    return moved;
}

}  // namespace torvex
