// Documents that name a ready-made strategy: {ma_crossover: {root: BTCUSDT, fast: 10, slow: 50}}.
#include "strategies/presets.h"

#include "spec/document/root.h"
#include "spec/language/made.h"
#include "spec/strategies/rows.h"

namespace torvex {
namespace {

// The maker of a preset takes the symbol, and then the numbers that its fields hold.
template <class Made, class... Numbers>
BuiltStrategy build_by(Made (*maker)(Symbol, Numbers...), const Node& document) {
    const Result<std::string> symbol = sole_symbol(document.scalar("root"), kRoot, "preset");
    if (!symbol) return std::unexpected(symbol.error());
    Builder builder({});
    const auto numbers = Fields(document, builder).take_all<Numbers...>();
    const auto make = [&](Numbers... each) { return as_result(maker(Symbol(*symbol), each...)); };
    Result<SingleAsset> made = std::apply(make, *numbers);
    if (!made) return std::unexpected(std::move(made.error()));
    return std::make_unique<SingleAsset>(std::move(*made));
}
template <auto maker>
BuiltStrategy build(const Node& document, BuildContext, double) {
    return build_by(maker, document);
}

constexpr TagField kRootField{"root", FieldType::root, {}, {}}, kMeta{"meta", FieldType::other, {}, {}};
constexpr TagField bars(std::string_view name) {
    return {name, FieldType::positive_uint, Omitted::required, {}};
}
constexpr TagField real(std::string_view name) { return {name, FieldType::number, Omitted::required, {}}; }

constexpr Tag preset(std::string_view name, Form form) {
    return {name, nullptr, Kind::preset, {}, {}, form, {}};
}

constexpr StrategyRow kRows[] = {
    {preset("buy_and_hold", {kRootField, kMeta}), build<buy_and_hold>},
    {preset("ma_crossover", {kRootField, bars("fast"), bars("slow"), kMeta}), build<ma_crossover>},
    {preset("rsi_reversal", {kRootField, bars("period"), real("oversold"), real("exit"), kMeta}),
     build<rsi_reversal>},
    {preset("donchian_breakout", {kRootField, bars("period"), kMeta}), build<donchian_breakout>},
    {preset("keltner_breakout",
            {kRootField, bars("ema_period"), bars("atr_period"), real("multiplier"), kMeta}),
     build<keltner_breakout>},
};

}  // namespace

std::span<const StrategyRow> preset_rows() { return kRows; }

}  // namespace torvex
