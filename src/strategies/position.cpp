#include "strategies/position.h"

namespace torvex {

void Position::apply(const Fill& fill) {
    const double before = size;
    size = after_fill(size, fill.signed_units(), most);
    if (size == 0.0) return clear();
    const bool has_turned = before * size < 0.0;
    if (has_turned) is_left_over.reset();
    // A stop is for all that there is, but a venue can have no market for that. The child of a portfolio also gets the part of a
    // lot that the stop of a sibling leaves: that means nothing.
    const bool is_own = std::fabs(size) < kMateriallyFitted * std::fabs(before);
    if (is_protective(fill.kind) && is_own && !has_turned) is_left_over = true;
    if (!has_turned && entry) return;
    entry = peak_running = trough_running = fill.price;
    peak = trough = {};
}

void Position::update(const Candle& bar) {
    is_ending.reset();
    if (!entry || !is_read) return;
    peak = peak_running;
    trough = trough_running;
    // An infinite price is a missing one, and those are passed over. While none has come, the extreme is no number.
    const auto follow = [](std::optional<double>& running, double price, auto is_as_far) {
        if (!running) running = std::nan("");
        if (std::isfinite(price) && !is_as_far(*running, price)) *running = price;
    };
    follow(peak_running, bar.high, std::greater_equal());
    follow(trough_running, bar.low, std::less_equal());
}

void Position::pass(std::span<const Candle> bars) {
    if (!entry || !is_read) bars = bars.first(1);  // to who holds nothing all bars are alike
    for (const Candle& bar : bars) update(bar);
}

Chain<Snapshot, double> entry_of(Joint<Position> position) {
    return Figure<Position>(std::move(position), [](const Position& held) -> MaybeReal { return held.entry; });
}
Chain<Snapshot, double> peak_of(Joint<Position> position) {
    return Figure<Position>(std::move(position), [](const Position& held) -> MaybeReal { return held.peak; });
}
Chain<Snapshot, double> trough_of(Joint<Position> position) {
    return Figure<Position>(std::move(position), [](const Position& held) -> MaybeReal { return held.trough; });
}

}  // namespace torvex
