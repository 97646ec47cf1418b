#include "snapshot/candle_rows.h"

namespace torvex {

void CandleRows::lay_out(std::span<const Snapshot> bars, std::size_t most) {
    bars_ = bars;
    if (bars.empty()) return;
    candles_.reserve(bars.front().size() * most);
    candles_.resize(bars.front().size() * bars.size());
    for (std::size_t bar = 0; bar < bars.size(); ++bar) {
        Candle* candle = &candles_[bar];
        for (const Snapshot::Entry& entry : bars[bar].entries()) {
            if (const Atom& atom = bars[bar].atom_of(entry); atom.candle) *candle = *atom.candle;
            candle += bars.size();
        }
    }
}

}  // namespace torvex
