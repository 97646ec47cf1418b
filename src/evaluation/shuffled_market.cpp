#include "evaluation/shuffled_market.h"

#include <cmath>
#include <map>

namespace torvex {
namespace {

bool is_known(double close) { return std::isfinite(close) && close != 0.0; }

// The same bar where the last close was another. The first bar of a series stays as it was.
Candle moved(const Candle& bar, double close_before, double& last_close) {
    if (!is_known(bar.close)) {
        const double scale = is_known(close_before) ? last_close / close_before : 1.0;
        return {bar.open * scale, bar.high * scale, bar.low * scale, bar.close, bar.volume};
    }
    const double close = last_close * (is_known(close_before) ? bar.close / close_before : 1.0);
    last_close = close;
    return {close * (bar.open / bar.close), close * (bar.high / bar.close), close * (bar.low / bar.close), close,
            bar.volume};
}

}  // namespace

ShuffledMarket::ShuffledMarket(const Market& market) : bars_(market.bars()) {
    std::map<std::pair<Symbol, std::string>, std::uint32_t> series;
    std::vector<double> closes;
    for (const Snapshot& bar : bars_) {
        first_steps_.push_back(steps_.size());
        times_.push_back(bar.size() ? bar.entries().front().atom.time : std::nullopt);
        for (const auto& [symbol, stream, atom] : bar.entries()) {
            Step& step = steps_.emplace_back();
            if (!symbol || !atom.candle) continue;
            const auto [place, is_new] =
                series.try_emplace({*symbol, stream ? stream->str() : std::string()}, closes.size());
            if (is_new) {
                closes.push_back(0.0);
                first_closes_.push_back(0.0);
            }
            step.series = place->second;
            step.close_before = closes[step.series];
            if (!is_known(atom.candle->close)) continue;
            if (!is_known(step.close_before)) first_closes_[step.series] = atom.candle->close;
            closes[step.series] = atom.candle->close;
        }
    }
}

ShuffledMarket::Bars::Bars(const ShuffledMarket& market, std::span<const std::uint64_t> order)
    : market_(market), order_(order), closes_(market.first_closes_) {}

const Snapshot* ShuffledMarket::Bars::next() {
    if (place_ == order_.size()) return nullptr;
    const std::uint64_t taken = order_[place_];
    const std::vector<Snapshot::Entry>& entries = market_.bars_[taken].entries();
    const Step* step = market_.steps_.data() + market_.first_steps_[taken];
    std::vector<Snapshot::Entry>& own = bar_.own_entries();
    own.resize(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i, ++step) {
        own[i] = entries[i];
        Atom& atom = own[i].atom;
        atom.time = market_.times_[place_];
        if (own[i].symbol && atom.candle) {
            atom.candle = moved(*atom.candle, step->close_before, closes_[step->series]);
        }
    }
    ++place_;
    return &bar_;
}

}  // namespace torvex
