#include "strategies/presets.h"

#include "indicators/breakout.h"
#include "indicators/series_of.h"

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

SingleAsset preset(Symbol symbol, SingleAssetRules rules) {
    return SingleAsset(std::move(symbol), std::move(rules), Joint<Book>());
}

// Long after one signal and short after the other.
SingleAsset turning(Symbol symbol, const Signal& up, const Signal& down) {
    SingleAssetRules rules;
    rules.longs().enter = rules.shorts().exit = up;
    rules.shorts().enter = rules.longs().exit = down;
    return preset(std::move(symbol), std::move(rules));
}
SingleAsset turning(Symbol symbol, const Breakout& signals) {
    return turning(std::move(symbol), signals.up, signals.down);
}

}  // namespace

SingleAsset buy_and_hold(Symbol symbol) {
    SingleAssetRules rules;
    rules.longs().enter = constant_signal(true);
    return preset(std::move(symbol), std::move(rules));
}

Result<SingleAsset> ma_crossover(Symbol symbol, std::uint64_t fast, std::uint64_t slow) {
    if (Status status = check({{"fast", fast}, {"slow", slow}}); !status)
        return std::unexpected(status.error());
    const Source close = close_of(symbol);
    const Source quick = over(make::sma(fast), close), steady = over(make::sma(slow), close);
    return turning(std::move(symbol), over(make::crosses_above({}), quick, steady),
                   over(make::crosses_below({}), quick, steady));
}

Result<SingleAsset> rsi_reversal(Symbol symbol, std::uint64_t period, double oversold, double exit_level) {
    if (Status status = check({{"period", period}}); !status) return std::unexpected(status.error());
    const Source rsi = over(make::rsi(period), close_of(symbol));
    SingleAssetRules rules;
    rules.longs().enter = over(make::crosses_below({}), rsi, constant_source(oversold));
    rules.longs().exit = over(make::crosses_above({}), rsi, constant_source(exit_level));
    return preset(std::move(symbol), std::move(rules));
}

Result<SingleAsset> donchian_breakout(Symbol symbol, std::uint64_t period) {
    if (Status status = check({{"period", period}}); !status) return std::unexpected(status.error());
    const auto bars = series_of(symbol);
    return turning(std::move(symbol), donchian_breakout(bars, period));
}

Result<SingleAsset> keltner_breakout(Symbol symbol, std::uint64_t ema_period, std::uint64_t atr_period,
                                     double multiplier) {
    if (Status status = check({{"ema_period", ema_period}, {"atr_period", atr_period}}); !status)
        return std::unexpected(status.error());
    const auto bars = series_of(symbol);
    return turning(std::move(symbol), keltner_breakout(bars, ema_period, atr_period, multiplier));
}

}  // namespace torvex
