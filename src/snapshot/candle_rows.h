// The candles of some bars, in a row for each symbol: whoever goes through those of one touches nothing else.
#pragma once

#include "snapshot/snapshot.h"

namespace torvex {

class CandleRows {
public:
    // Of bars that carry the same, which are lent. Another time there may be more, for which room is made now.
    void lay_out(std::span<const Snapshot> bars, std::size_t most);

    bool empty() const { return bars_.empty(); }

    // Those of a symbol on some of the bars. Empty if it has no prices.
    std::span<const Candle> of(const Symbol& symbol, std::span<const Snapshot> bars) const {
        const Snapshot& any = bars_.front();
        if (!any.bar_of(symbol)) return {};
        const std::size_t row = candles_.size() == bars_.size() ? 0 : any.place_of(symbol) * bars_.size();
        return std::span(candles_).subspan(row + (bars.data() - bars_.data()), bars.size());
    }

private:
    std::span<const Snapshot> bars_;
    std::vector<Candle> candles_;  // by the place of the symbol's first entry, then by bar
};

}  // namespace torvex
