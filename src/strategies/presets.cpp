#include "strategies/presets.h"

#include "indicators/breakout.h"

namespace torvex {
namespace {

struct Period {
    const char* name;
    std::uint64_t bars;
};
Status check(std::initializer_list<Period> periods) {
    for (const auto& [name, bars] : periods) {
        if (bars == 0) return refuse(fill("{} must be greater than 0", name));
    }
    return {};
}

// Something of the closes over some bars, which other runs of a search may have worked out.
Source of_closes(const TradedSeries& series, std::string_view name, std::uint64_t period, auto make) {
    const auto made = [&]() -> Source {
        return over(make(period), over(make::field(BarField::close), series.bars));
    };
    if (!series.known) return made();
    const std::string text = fill("{} {} of {}", name, period, series.name);
    auto known = series.known.find(text);
    return known ? std::move(known->chain) : series.known.add(text, made(), 1);
}

SingleAsset preset(const Symbol& symbol, SingleAssetRules rules) {
    return SingleAsset(symbol, std::move(rules), Joint<Book>());
}

// Long after one signal and short after the other.
SingleAsset turning(const Symbol& symbol, const Signal& up, const Signal& down) {
    SingleAssetRules rules;
    rules.longs().enter = rules.shorts().exit = up;
    rules.shorts().enter = rules.longs().exit = down;
    return preset(symbol, std::move(rules));
}
SingleAsset turning(const Symbol& symbol, const Breakout& signals) {
    return turning(symbol, signals.up, signals.down);
}

}  // namespace

SingleAsset buy_and_hold(const TradedSeries& series) {
    SingleAssetRules rules;
    rules.series = series.bars->shape().series;
    rules.longs().enter = constant_signal(true);
    return preset(series.symbol, std::move(rules));
}

Result<SingleAsset> ma_crossover(const TradedSeries& series, std::uint64_t fast, std::uint64_t slow) {
    if (Status status = check({{"fast", fast}, {"slow", slow}}); !status)
        return std::unexpected(status.error());
    const Source quick = of_closes(series, "sma", fast, make::sma),
                 steady = of_closes(series, "sma", slow, make::sma);
    return turning(series.symbol, over(make::crosses_above({}), quick, steady),
                   over(make::crosses_below({}), quick, steady));
}

Result<SingleAsset> rsi_reversal(const TradedSeries& series, std::uint64_t period, double oversold,
                                 double exit_level) {
    if (Status status = check({{"period", period}}); !status) return std::unexpected(status.error());
    const Source rsi = of_closes(series, "rsi", period, make::rsi);
    SingleAssetRules rules;
    rules.longs().enter = over(make::crosses_below({}), rsi, constant_source(oversold));
    rules.longs().exit = over(make::crosses_above({}), rsi, constant_source(exit_level));
    return preset(series.symbol, std::move(rules));
}

Result<SingleAsset> donchian_breakout(const TradedSeries& series, std::uint64_t period) {
    if (Status status = check({{"period", period}}); !status) return std::unexpected(status.error());
    return turning(series.symbol, donchian_breakout(series.bars, period));
}

Result<SingleAsset> keltner_breakout(const TradedSeries& series, std::uint64_t ema_period,
                                     std::uint64_t atr_period, double multiplier) {
    if (Status status = check({{"ema_period", ema_period}, {"atr_period", atr_period}}); !status)
        return std::unexpected(status.error());
    return turning(series.symbol, keltner_breakout(series.bars, ema_period, atr_period, multiplier));
}

}  // namespace torvex
