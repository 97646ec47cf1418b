#include "wallet/order.h"

#include "base/records.h"

namespace torvex {
namespace {

constexpr std::string_view kSides[] = {"Buy", "Sell"};
constexpr std::string_view kSizes[] = {"Units", "FundsFraction", "ValueFraction", "PositionFraction"};

template <class Enum>
std::string_view name_of(Enum value, std::span<const std::string_view> names) {
    return names[static_cast<std::size_t>(value)];
}

}  // namespace

std::string_view text(OrderKind kind) {
    static constexpr std::string_view names[] = {"market", "stop", "take_profit", "limit", "liquidation"};
    return name_of(kind, names);
}

std::string_view text(WalletError error) {
    static constexpr std::string_view messages[] = {
        "no price has been fed for this symbol",
        "the fed price is not strictly positive",
        "the requested quantity is not a finite number",
        "the fill price is outside the current candle's range",
        "insufficient funds for this buy",
        "this fill would exceed the account's gross exposure limit",
        "the operation is not supported by this wallet implementation",
        "the live venue could not carry out the operation",
    };
    return name_of(error, messages);
}

Json save(Side side) { return name_of(side, kSides); }

Status load(const Json& saved, Side& side, Reading) {
    const Result<Variant> variant = load_variant(saved, kSides);
    if (!variant) return std::unexpected(variant.error());
    if (variant->content && !variant->content->is_null()) {
        return refuse(invalid_type(*variant->content, "unit variant"));
    }
    side = static_cast<Side>(variant->index);
    return {};
}

Json save(const Size& size) { return Json::Object{{std::string(name_of(size.kind, kSizes)), size.number}}; }

Status load(const Json& saved, Size& size, Reading) {
    const Result<Variant> variant = load_variant(saved, kSizes);
    if (!variant) return std::unexpected(variant.error());
    if (!variant->content) return refuse_bare_name("newtype variant");
    size.kind = static_cast<Size::Kind>(variant->index);
    return load(*variant->content, size.number);
}

}  // namespace torvex
