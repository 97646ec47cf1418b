// One bar of one series, the unit that every indicator chain is fed.
#pragma once

#include <optional>

#include "market/candle.h"
#include "market/overlay.h"
#include "market/time.h"

namespace torvex {

struct Atom {
    std::optional<Candle> candle;         // absent for a series that is no price, such as a funding rate
    std::optional<OverlayInfo> overlays;  // copies share the cells
    std::optional<Timestamp> time;        // when the bar opened

    bool is_priceable() const { return candle.has_value(); }
    bool has_price() const { return candle && candle->has_price(); }

    // A row of a table that was joined to others may have neither prices nor columns. It counts as no bar.
    bool is_blank() const { return candle && !candle->has_price() && (!overlays || overlays->is_blank()); }
};

}  // namespace torvex
