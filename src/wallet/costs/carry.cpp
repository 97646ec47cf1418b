#include "wallet/costs/carry.h"

namespace torvex {

std::optional<std::string_view> CarryModel::column() const {
    const FundingRate* funding = std::get_if<FundingRate>(this);
    if (const auto* both = std::get_if<CompositeCarry>(this)) funding = both;
    if (!funding) return std::nullopt;
    return funding->column ? std::string_view(*funding->column) : "funding_rate";
}

}  // namespace torvex
