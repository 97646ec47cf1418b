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

Chain<Snapshot, double> figure(Joint<Book> book, Figure<Book>::Read read) {
    return Figure<Book>(std::move(book), read);
}

// What is new since this was last read. Its reader may have other bars than the book: a symbol that rests while others
// trade, or the weights of a portfolio.
class News final : public Cloned<News, Snapshot, double> {
public:
    using Read = MaybeReal (*)(const Book& book, std::uint64_t since);

    News(Joint<Book> book, Read read, std::uint64_t warm_up_bars = 0)
        : Cloned(Shape{.by_row = true, .reads_input = false}),
          book_(std::move(book)),
          read_(read),
          warm_up_bars_(warm_up_bars) {}

    MaybeReal update(const Snapshot&) override {
        const std::uint64_t last = book_->last_bar();
        return read_(*book_, std::exchange(next_, last + 1).value_or(last));
    }
    MaybeReal value() const override { return read_(*book_, book_->last_bar()); }
    Readiness readiness() const override { return {warm_up_bars_, 0}; }
    void reset() override { next_.reset(); }
    void join_run(RunCells& cells) override { book_.join_run(cells); }

    Json save_state() const override { return torvex::save(next_); }
    Status load_state(const Json& saved) override { return torvex::load(saved, next_); }

private:
    Joint<Book> book_;
    Read read_;
    std::uint64_t warm_up_bars_;
    std::optional<std::uint64_t> next_;  // bar to be read; none: the last, whichever that is then
};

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

void Book::update(std::span<const SymbolBar> prices, bool is_bar) {
    for (const auto& [symbol, price] : prices) mark(positions_[symbol], price);
    if (!prices.empty()) return remark(is_bar);
    ++last_bar_;
    last_return_ = no_bar;
}
void Book::update(const Symbol& symbol, const Candle& price, bool is_bar) {
    mark(positions_[symbol], price);
    remark(is_bar);
}

void Book::remark(bool is_bar) {
    // A position without units has no part in it, whatever its price: that may be no number.
    const auto is_marked = [](const auto& entry) {
        return entry.second.units != 0.0 && entry.second.prev_close;
    };
    const auto value = [](const auto& entry) { return entry.second.units * *entry.second.prev_close; };
    mark_equity(marked_sum(cash_, positions_ | std::views::filter(is_marked) | std::views::transform(value)),
                is_bar);
    if (!is_bar || !pending_trade_close_) return;
    trade_close_ = std::exchange(pending_trade_close_, std::nullopt);
    trade_close_->bar = last_bar_;
}

void Book::mark_equity(double equity, bool is_bar) {
    const double before = bar_equity_ ? *bar_equity_ : equity_;
    equity_ = equity;
    if (!is_bar) return void(bar_equity_ = before);
    bar_equity_.reset();
    if (equity > equity_peak_) equity_peak_ = equity;
    last_return_ = first_update_ ? std::nullopt : share(equity - before, before);
    first_update_ = false;
    ++last_bar_;
}

void Book::set_capital(double equity) {
    const auto moved = [&](double worth) { return equity_ > 0.0 ? worth * equity / equity_ : equity; };
    equity_peak_ = moved(equity_peak_);
    if (bar_equity_) bar_equity_ = moved(*bar_equity_);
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
    return News(
        std::move(book), [](const Book& read, std::uint64_t since) { return read.return_since(since); }, 2);
}
Chain<Snapshot, double> trade_pnl_of(Joint<Book> book) {
    return News(std::move(book), [](const Book& read, std::uint64_t since) {
        const TradeClose* closed = read.trade_since(since);
        return closed ? MaybeReal(closed->pnl) : MaybeReal();
    });
}
Chain<Snapshot, double> trade_return_of(Joint<Book> book) {
    return News(std::move(book), [](const Book& read, std::uint64_t since) {
        const TradeClose* closed = read.trade_since(since);
        return closed ? MaybeReal(closed->return_ratio) : MaybeReal();
    });
}

}  // namespace torvex
