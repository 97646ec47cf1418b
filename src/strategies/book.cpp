#include "strategies/book.h"

#include <algorithm>
#include <ranges>

#include "wallet/marked_sum.h"

namespace torvex {
namespace {

// A share of an amount of money that may be nothing.
std::optional<double> share(double part, double whole) {
    return is_flat(whole) ? std::nullopt : std::optional(part / whole);
}

// Changes a position and gives what was earned with the units that it gave up.
double trade(BookPosition& held, double units, double price) {
    const double before = held.units;
    const double after = held.units = after_fill(before, units, held.most);
    const bool has_turned = before * after < 0.0;
    const double given_up = has_turned ? before : before - after;
    const bool has_grown = !has_turned && std::fabs(after) > std::fabs(before);
    const double earned = held.entry_price && !has_grown ? given_up * (price - *held.entry_price) : 0.0;

    if (after == 0.0) {
        held.entry_price.reset();
    } else if (before == 0.0 || has_turned || !held.entry_price) {
        held.entry_price = price;
    } else if (has_grown) {
        held.entry_price = (*held.entry_price * before + price * units) / after;
    }
    return earned;
}

// A bar without a close leaves the last one: the equity must not be unknown for the sake of one price.
void mark(BookPosition& held, const Candle& bar) {
    if (std::isfinite(bar.close)) held.prev_close = bar.close;
}

Chain<Snapshot, double> figure(Joint<Book> book, Figure<Book>::Read read, std::uint64_t warm_up_bars = 0) {
    return Figure<Book>(std::move(book), read, warm_up_bars);
}

}  // namespace

Book::Book(double initial_equity)
    : initial_equity_(initial_equity),
      cash_(initial_equity),
      equity_(initial_equity),
      equity_peak_(initial_equity) {
    ensure(initial_equity > 0.0, "initial_equity must be strictly positive");
}

MaybeReal Book::drawdown() const { return share(equity_ - equity_peak_, equity_peak_); }

void Book::apply(const Fill& fill) {
    cash_ -= fill.signed_units() * fill.price;
    BookPosition& held = positions_[fill.symbol];
    const double before = held.units;
    trade_pnl_ += trade(held, fill.signed_units(), fill.price);

    const auto is_held = [](const auto& entry) { return entry.second.units != 0.0; };
    const bool has_turned = before * held.units < 0.0;
    const bool is_open = held.units != 0.0 || std::ranges::any_of(positions_, is_held);
    if (trade_open_equity_ && (has_turned || !is_open)) close_trade();
    if (!trade_open_equity_ && is_open) trade_open_equity_ = equity_;
}

void Book::close_trade() {
    pending_trade_close_ = {trade_pnl_, share(trade_pnl_, *trade_open_equity_).value_or(0.0)};
    trade_open_equity_.reset();
    trade_pnl_ = 0.0;
}

void Book::update(std::span<const SymbolBar> bars) {
    active_trade_close_.reset();
    if (bars.empty()) return;
    active_trade_close_ = std::exchange(pending_trade_close_, std::nullopt);
    for (const auto& [symbol, bar] : bars) mark(positions_[symbol], bar);
    remark();
}
void Book::update(const Symbol& symbol, const Candle& bar) {
    active_trade_close_ = std::exchange(pending_trade_close_, std::nullopt);
    mark(positions_[symbol], bar);
    remark();
}

void Book::remark() {
    // A position without units has no part in it, whatever its price: that may be no number.
    const auto is_marked = [](const auto& entry) {
        return entry.second.units != 0.0 && entry.second.prev_close;
    };
    const auto value = [](const auto& entry) { return entry.second.units * *entry.second.prev_close; };
    mark_equity(marked_sum(cash_, positions_ | std::views::filter(is_marked) | std::views::transform(value)));
}

void Book::mark_equity(double equity) {
    const double before = std::exchange(equity_, equity);
    if (equity > equity_peak_) equity_peak_ = equity;
    active_return_ = first_update_ ? std::nullopt : share(equity - before, before);
    first_update_ = false;
}

void Book::set_capital(double equity) {
    equity_peak_ = equity_ > 0.0 ? equity_peak_ * equity / equity_ : equity;
    cash_ += equity - equity_;
    equity_ = equity;
}

std::vector<Units> Book::owned_positions() const {
    std::vector<Units> owned;
    for (const auto& [symbol, held] : positions_) {
        if (held.units != 0.0) owned.push_back({symbol, held.units});
    }
    return owned;
}

Chain<Snapshot, double> equity_of(Joint<Book> book) {
    return figure(std::move(book), [](const Book& read) -> MaybeReal { return read.equity(); });
}
Chain<Snapshot, double> equity_peak_of(Joint<Book> book) {
    return figure(std::move(book), [](const Book& read) -> MaybeReal { return read.equity_peak(); });
}
Chain<Snapshot, double> drawdown_of(Joint<Book> book) {
    return figure(std::move(book), [](const Book& read) { return read.drawdown(); });
}
Chain<Snapshot, double> return_per_bar_of(Joint<Book> book) {
    return figure(
        std::move(book), [](const Book& read) { return read.return_per_bar(); }, 2);
}
Chain<Snapshot, double> trade_pnl_of(Joint<Book> book) {
    return figure(std::move(book), [](const Book& read) {
        const auto& closed = read.trade_close();
        return closed ? MaybeReal(closed->pnl) : MaybeReal();
    });
}
Chain<Snapshot, double> trade_return_of(Joint<Book> book) {
    return figure(std::move(book), [](const Book& read) {
        const auto& closed = read.trade_close();
        return closed ? MaybeReal(closed->return_ratio) : MaybeReal();
    });
}

}  // namespace torvex
