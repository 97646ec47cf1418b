#include "indicators/breakout.h"

#include "indicators/recipes.h"
#include "runtime/component.h"

namespace torvex {
namespace {

Chain<Snapshot, double> field_of(const Chain<Snapshot, Atom>& source, BarField field) {
    return over(make::field(field), source);
}

// The upper and the lower line of one shared channel.
std::array<Chain<Snapshot, double>, 2> outer_lines(Chain<Snapshot, Lines> channel) {
    const auto cell = std::make_shared<SharedCell<Snapshot>>(std::move(channel));
    return {SharedComponent<Snapshot>(cell, 0), SharedComponent<Snapshot>(cell, 2)};
}

}  // namespace

Breakout donchian_breakout(const Chain<Snapshot, Atom>& source, std::size_t period) {
    const auto close = field_of(source, BarField::close);
    const auto [upper, lower] =
        outer_lines(donchian(field_of(source, BarField::high), field_of(source, BarField::low), period));
    return {over(make::gt({}), close, over(make::lag(1), upper)),
            over(make::lt({}), close, over(make::lag(1), lower))};
}

Breakout keltner_breakout(const Chain<Snapshot, Atom>& source, std::uint64_t ema_period,
                          std::uint64_t atr_period, double multiplier) {
    const auto close = field_of(source, BarField::close);
    const auto [upper, lower] =
        outer_lines(keltner(close, over(make::current(), source), ema_period, atr_period, multiplier));
    return {over(make::gt({}), close, upper), over(make::lt({}), close, lower)};
}

}  // namespace torvex
