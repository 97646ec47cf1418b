#include "wallet/paper/settings.h"

#include <cmath>

#include "base/text.h"

namespace torvex {

Status PaperSettings::check() const {
    const auto is_positive = [](double value) { return std::isfinite(value) && value > 0.0; };
    if (!is_positive(leverage)) return refuse(fill("leverage must be finite and > 0, got {}", leverage));
    if (max_gross && !is_positive(*max_gross)) {
        return refuse(fill("max_gross must be finite and > 0, got {}", *max_gross));
    }
    if (!std::isfinite(margin_rate) || margin_rate < 0.0) {
        return refuse(fill("margin_rate must be finite and >= 0, got {}", margin_rate));
    }
    if (maintenance_margin && !(*maintenance_margin > 0.0 && *maintenance_margin <= 1.0)) {
        return refuse(fill("maintenance_margin must be finite and in (0, 1], got {}", *maintenance_margin));
    }
    if (bar_year_fraction && !is_positive(*bar_year_fraction)) {
        return refuse(fill("bar_year_fraction must be finite and > 0, got {}", *bar_year_fraction));
    }
    return {};
}

double year_fraction(Frequency frequency) { return static_cast<double>(frequency.seconds()) / kSecondsPerYear; }

}  // namespace torvex
