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
        first_gross_ = all_->gross;
    }
    return *all_;
}

OtherPositions Exposure::beside(const Symbol& symbol) {
    const double own = value_of(symbol);
    const double gross = all().gross;
    return {all().value - own, gross - std::fabs(own), gross - first_gross_ > tolerance(first_gross_)};
}

void Exposure::moved(const Symbol& symbol, const OtherPositions& rest) {
    const double own = value_of(symbol);
    if (all_) all_ = {rest.value + own, rest.gross + std::fabs(own)};
}

}  // namespace torvex
