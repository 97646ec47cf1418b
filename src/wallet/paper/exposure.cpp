#include "wallet/paper/exposure.h"

namespace torvex {

OtherPositions& Exposure::all() {
    if (!all_) {
        all_.emplace();
        for (const auto& [held, units] : account_.positions) {
            const double value = units * account_.price(held, mark_);
            all_->value += value;
            all_->gross += std::fabs(value);
        }
    }
    return *all_;
}

OtherPositions Exposure::beside(const Symbol& symbol) {
    const double own = value_of(symbol);
    return {all().value - own, all().gross - std::fabs(own)};
}

void Exposure::moved(const Symbol& symbol, const OtherPositions& rest) {
    const double own = value_of(symbol);
    if (all_) all_ = {rest.value + own, rest.gross + std::fabs(own)};
}

}  // namespace torvex
