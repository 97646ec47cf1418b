// What a strategy holds of one symbol, and the prices that its stops follow.
#pragma once

#include "strategies/joint.h"
#include "wallet/held.h"

namespace torvex {

struct Position {
    double size = 0.0;              // signed units, exactly 0 when flat
    std::optional<double> entry{};  // the price of the fill that opened the position or turned it round
    std::optional<double> peak{}, trough{};                  // the extremes since then, without the current bar
    std::optional<double> peak_running{}, trough_running{};  // and with it
    // What waits for the next bar of the symbol: an order that closes it or turns it round, and a new size.
    std::optional<bool> is_ending{}, is_due{};
    // Whether it should be gone: it was closed, or a venue has refused to turn it round, or had only a part of the market for
    // its stop. It is closed anew on each bar until it is gone, or the rules want in again.
    std::optional<bool> is_left_over{};
    std::optional<double> most{};  // that was held: see after_fill

    bool is_read = true;  // by anybody, who wants to know the extremes
    // How many exits of the whole run have closed it while its entry held on. It begins anew a bar later.
    std::uint32_t disputed = 0;

    bool is_long() const { return size > kFlat; }
    bool is_short() const { return size < -kFlat; }
    bool is_on(Side side) const { return side == Side::buy ? is_long() : is_short(); }

    void apply(const Fill& fill);
    void on_reject(const Rejection& rejection) {
        const bool is_of_venue = rejection.error == WalletError::venue_failure;
        if (is_ending && is_of_venue && rejection.kind == OrderKind::market) is_left_over = true;
    }
    void update(const Candle& bar);
    void pass(std::span<const Candle> bars);  // one after another
    void clear() { *this = {.is_read = is_read, .disputed = disputed}; }

    bool is_to_close() const { return is_left_over && !is_ending; }

    // Until its order has met a bar, a position is neither resized nor guarded anew: bars that lack the symbol
    // would replace the order, or set a stop for what it ends.
    void end() {
        is_left_over.reset();
        if (!is_flat(size)) is_ending = true;
    }
    void stay() { is_left_over.reset(); }
    // A venue can be out of reach for days, so this is kept in mind for longer than the next bar.
    void leave() {
        end();
        is_left_over = is_ending;
    }

    static constexpr std::string_view place = "position: ";
    static constexpr const char* name = "struct PositionState";
    static constexpr auto fields() {
        return std::tuple{state("size", &Position::size),
                          state("entry", &Position::entry),
                          state("peak", &Position::peak),
                          state("trough", &Position::trough),
                          state("peak_running", &Position::peak_running),
                          state("trough_running", &Position::trough_running),
                          added("is_ending", &Position::is_ending),
                          added("is_due", &Position::is_due),
                          added("is_left_over", &Position::is_left_over),
                          added("most", &Position::most)};
    }
};

Chain<Snapshot, double> entry_of(Joint<Position> position);
Chain<Snapshot, double> peak_of(Joint<Position> position);
Chain<Snapshot, double> trough_of(Joint<Position> position);

}  // namespace torvex
