// Documents that name a ready-made strategy: {ma_crossover: {root: BTCUSDT, fast: 10, slow: 50}}.
#include "strategies/presets.h"

#include "spec/document/root.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/made.h"

namespace torvex {
namespace {

// The maker of a preset takes the series of the root, and then the numbers that the fields hold.
template <const auto& fields, class Made, class... Numbers>
BuiltStrategy build_by(Made (*maker)(const TradedSeries&, Numbers...), const Record& document,
                       BuildContext context) {
    static constexpr std::type_identity<std::tuple<Numbers...>> numbers;
    static constexpr auto parameters = fields_for(numbers);
    static constexpr Places places = places_of(fields, parameters);

    const Result<std::string> symbol = sole_symbol(document.scalar("root"), kRoot, "preset");
    if (!symbol) return std::unexpected(symbol.error());
    context.root = document.scalar("root");
    Joint<Book> book = context.book;
    const KnownAhead known = context.reads_built_bars ? KnownAhead() : context.known;
    Builder builder(std::move(context));
    Result<Chain<Snapshot, Atom>> bars = builder.series({});
    if (!bars) return std::unexpected(std::move(bars.error()));
    TradedSeries series(Symbol(*symbol), std::move(*bars));
    series.known = known;
    series.name = document.scalar("root").write();
    const auto given = Fields(document, places, builder).take_all(numbers);
    const auto make = [&](Numbers... each) { return as_result(maker(series, each...)); };
    Result<SingleAsset> made = std::apply(make, *given);
    if (!made) return std::unexpected(std::move(made.error()));
    SingleAssetRules& rules = *made;
    return std::make_unique<SingleAsset>(Symbol(*symbol), std::move(rules), std::move(book));
}
template <auto maker, const auto& fields>
constexpr StrategyRow preset(std::string_view name) {
    const auto build = [](const Record& document, BuildContext context) {
        return build_by<fields>(maker, document, std::move(context));
    };
    return {{name, fields}, build};
}

constexpr WrittenField bars(std::string_view name) {
    return {name, FieldType::positive_uint, Omitted::required, {}};
}
constexpr WrittenField real(std::string_view name) { return {name, FieldType::number, Omitted::required, {}}; }

constexpr WrittenField kSeries{"root", FieldType::root, Omitted::sole_series, {}},
    kMeta{"meta", FieldType::other, {}, {}};
constexpr WrittenField kHold[] = {kSeries, kMeta};
constexpr WrittenField kCrossover[] = {kSeries, bars("fast"), bars("slow"), kMeta};
constexpr WrittenField kReversal[] = {kSeries, bars("period"), real("oversold"), real("exit"), kMeta};
constexpr WrittenField kDonchian[] = {kSeries, bars("period"), kMeta};
constexpr WrittenField kKeltner[] = {kSeries, bars("ema_period"), bars("atr_period"), real("multiplier"),
                                     kMeta};

constexpr StrategyRow kRows[] = {
    preset<buy_and_hold, kHold>("buy_and_hold"),
    preset<ma_crossover, kCrossover>("ma_crossover"),
    preset<rsi_reversal, kReversal>("rsi_reversal"),
    preset<donchian_breakout, kDonchian>("donchian_breakout"),
    preset<keltner_breakout, kKeltner>("keltner_breakout"),
};
static_assert(std::ranges::equal(kRows, kPresets, {}, [](const StrategyRow& row) { return row.fields.name; }));

}  // namespace

std::span<const StrategyRow> preset_rows() { return kRows; }

}  // namespace torvex
