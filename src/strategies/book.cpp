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

// What has come since this was last read. Its reader may have other bars than the book: a symbol that rests while others
// trade, or the weights of a portfolio. What he has missed comes as one, like the return of a price over a weekend.
class News final : public Cloned<News, Snapshot, double> {
public:
    using OfLastBar = MaybeReal (*)(const Book& book);

    News(Joint<Book> book, Takings Book::Record::*takings, OfLastBar of_last_bar,
         std::uint64_t warm_up_bars = 0)
        : Cloned(Shape{.by_row = true, .reads_input = false}),
          book_(std::move(book)),
          takings_(takings),
          of_last_bar_(of_last_bar),
          warm_up_bars_(warm_up_bars) {}

    MaybeReal update(const Snapshot&) override {
        const Book::Record& now = book_->record();
        const std::optional<Book::Record> read = std::exchange(read_, now);
        if (!read || now.bars == read->bars + 1) return value_ = of_last_bar_(*book_);
        if (now.bars == read->bars) return value_ = no_bar;
        const Takings &all = now.*takings_, &known = *read.*takings_;
        return value_ = all.count == known.count ? MaybeReal() : MaybeReal(all.sum - known.sum);
    }
    MaybeReal value() const override {
        const bool is_read = read_ && read_->bars == book_->record().bars;
        return is_read ? value_ : of_last_bar_(*book_);
    }
    Readiness readiness() const override { return {warm_up_bars_, 0}; }
    void reset() override {
        read_.reset();
        value_ = {};
    }
    void join_run(RunCells& cells) override { book_.join_run(cells); }

    Json save_state() const override {
        Json::Object state{{"read", torvex::save(read_)}};
        save_reading(value_, state);
        return state;
    }
    Status load_state(const Json& saved) override {
        load_reading(saved, value_);
        return torvex::load(saved["read"], read_);
    }

private:
    Joint<Book> book_;
    Takings Book::Record::*takings_;
    OfLastBar of_last_bar_;
    std::uint64_t warm_up_bars_;
    std::optional<Book::Record> read_;
    MaybeReal value_{};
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
    if (!is_read) return;
    cash_ -= fill.signed_units() * fill.price;
    BookPosition& held = positions_[fill.symbol];
    if (!held.before) held.before = held.units;
    has_fills_ = true;
    trade_pnl_ += trade(held, fill.signed_units(), fill.price);
}

// Several positions may turn round on one bar, and one may take the place of another: what fills first says nothing.
void Book::judge_trade() {
    if (!std::exchange(has_fills_, std::nullopt)) return;
    bool is_open = false, was_open = false, is_left = false, has_turned = false;
    for (auto& [symbol, held] : positions_) {
        const double before = std::exchange(held.before, std::nullopt).value_or(held.units);
        is_open |= held.units != 0.0;
        was_open |= before != 0.0;
        is_left |= before * held.units > 0.0;
        has_turned |= before * held.units < 0.0;
    }
    if (was_open ? has_turned || !is_left : !is_open) end_trade();
    if (is_open && !trade_open_equity_) trade_open_equity_ = equity_;
}

// Prices may come between two bars of the strategy's rules, and so may the ends of several trades.
void Book::end_trade() {
    if (!pending_trade_close_) pending_trade_close_.emplace();
    pending_trade_close_->pnl += trade_pnl_;
    pending_trade_close_->return_ratio += share(trade_pnl_, trade_open_equity_.value_or(equity_)).value_or(0.0);
    trade_open_equity_.reset();
    trade_pnl_ = 0.0;
}

void Book::update(std::span<const SymbolBar> prices, bool is_bar, bool is_told) {
    if (!is_read) return;
    judge_trade();
    for (const auto& [symbol, price] : prices) mark(positions_[symbol], price);
    if (!prices.empty() || is_told) return reckon(is_bar);
    ++record_.bars;
    trade_close_.reset();
    last_return_ = no_bar;
}
void Book::update(const Symbol& symbol, const Candle& price, bool is_bar) {
    if (!is_read) return;
    judge_trade();
    mark(positions_[symbol], price);
    reckon(is_bar);
}

void Book::pass(const Symbol& symbol, std::span<const Candle> bars) {
    if (!is_read) return;
    BookPosition& held = positions_[symbol];
    const bool is_alone = positions_.size() == 1;
    // Without a position all bars are like the second.
    const std::size_t moving =
        is_alone && held.units == 0.0 ? std::min<std::size_t>(bars.size(), 2) : bars.size();
    for (const Candle& bar : bars.first(moving)) {
        held.prev_close = bar.close;
        is_alone ? mark_equity(marked_sum(cash_, held.units * bar.close)) : reckon(true);
    }
    held.prev_close = bars.back().close;
    record_.bars += bars.size() - moving;
    if (last_return_) record_.returns.count += bars.size() - moving;
    trade_close_.reset();
}

void Book::reckon(bool is_bar) {
    // A position without units has no part in it, whatever its price: that may be no number.
    const auto value = [](const auto& entry) {
        const BookPosition& held = entry.second;
        return held.units != 0.0 && held.prev_close ? held.units * *held.prev_close : 0.0;
    };
    const double worth = marked_sum(cash_, positions_ | std::views::transform(value));
    if (!is_bar) return void(worth_ = worth);
    mark_equity(worth);
    trade_close_ = std::exchange(pending_trade_close_, std::nullopt);
    if (!trade_close_) return;
    record_.trade_pnls.add(trade_close_->pnl);
    record_.trade_returns.add(trade_close_->return_ratio);
}

void Book::mark_equity(double equity) {
    if (!is_read) return;
    const double before = std::exchange(equity_, equity);
    worth_.reset();
    if (equity > equity_peak_) equity_peak_ = equity;
    last_return_ = first_update_ ? std::nullopt : share(equity - before, before);
    first_update_ = false;
    ++record_.bars;
    if (last_return_) record_.returns.add(*last_return_);
}

void Book::set_capital(double equity) {
    const double worth = worth_.value_or(equity_);
    const auto moved = [&](double was) { return worth > 0.0 ? was * equity / worth : equity; };
    equity_peak_ = moved(equity_peak_);
    equity_ = worth_ ? moved(equity_) : equity;
    if (worth_) worth_ = equity;
    cash_ += equity - worth;
}

void Book::clear() {
    const bool was_read = is_read;
    *this = Book(initial_equity_);
    is_read = was_read;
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
        std::move(book), &Book::Record::returns, [](const Book& read) { return read.last_return(); }, 2);
}
Chain<Snapshot, double> trade_pnl_of(Joint<Book> book) {
    return News(std::move(book), &Book::Record::trade_pnls, [](const Book& read) {
        const auto& closed = read.trade_close();
        return closed ? MaybeReal(closed->pnl) : MaybeReal();
    });
}
Chain<Snapshot, double> trade_return_of(Joint<Book> book) {
    return News(std::move(book), &Book::Record::trade_returns, [](const Book& read) {
        const auto& closed = read.trade_close();
        return closed ? MaybeReal(closed->return_ratio) : MaybeReal();
    });
}

}  // namespace torvex
