// A strategy's own account of its trading, kept beside the wallet: what its fills have cost, what it holds is
// worth, and what each trade made. A trade lasts from the fill that opens the first position to the one that
// closes the last, or that turns one round.
#pragma once

#include "snapshot/symbol_bars.h"
#include "strategies/joint.h"
#include "wallet/held.h"
#include "wallet/symbol_table.h"

namespace torvex {

struct TradeClose {
    double pnl = 0.0;
    double return_ratio = 0.0;  // of the equity at which the trade opened

    static constexpr const char* name = "struct TradeClose";
    static constexpr auto fields() {
        return std::tuple{state("pnl", &TradeClose::pnl), state("return_ratio", &TradeClose::return_ratio)};
    }
};

struct BookPosition {
    double units = 0.0;                   // signed
    std::optional<double> prev_close{};   // the latest
    std::optional<double> entry_price{};  // what the units cost on average
    std::optional<double> most{};         // units that were held: see after_fill

    static constexpr const char* name = "struct LegState";
    static constexpr auto fields() {
        return std::tuple{state("units", &BookPosition::units), state("prev_close", &BookPosition::prev_close),
                          state("entry_price", &BookPosition::entry_price), added("most", &BookPosition::most)};
    }
};

class Book {
public:
    explicit Book(double initial_equity = 1.0);

    double equity() const { return equity_; }
    double equity_peak() const { return equity_peak_; }
    MaybeReal drawdown() const;  // from the peak, as a negative share of it
    MaybeReal return_per_bar() const { return active_return_; }
    const std::optional<TradeClose>& trade_close() const { return active_trade_close_; }  // on the bar after it

    // Fills come before the bar that they belong to. A bar that has no price for the strategy is an update too:
    // the equity stays as it was marked, but a trade must not be counted again.
    void apply(const Fill& fill);
    void update(std::span<const SymbolBar> bars);
    void update(const Symbol& symbol, const Candle& bar);

    // The equity as somebody else reckons it, for a book that is given no fills.
    void mark_equity(double equity);

    // Capital was added or taken away, which is neither profit nor loss: the peak moves in proportion.
    void set_capital(double equity);

    std::vector<Units> owned_positions() const;  // in the order of the symbols' texts

    void clear() { *this = Book(initial_equity_); }

    static constexpr std::string_view place = "book: ";
    static constexpr const char* name = "struct BookState";
    static constexpr auto fields() {
        return std::tuple{state("initial_equity", &Book::initial_equity_),
                          state("cash", &Book::cash_),
                          state("legs", &Book::positions_),
                          state("equity", &Book::equity_),
                          state("equity_peak", &Book::equity_peak_),
                          state("trade_open_equity", &Book::trade_open_equity_),
                          state("active_return", &Book::active_return_),
                          state("first_update", &Book::first_update_),
                          state("trade_pnl_accum", &Book::trade_pnl_),
                          state("pending_trade_close", &Book::pending_trade_close_),
                          state("active_trade_close", &Book::active_trade_close_)};
    }

private:
    void close_trade();
    void remark();

    double initial_equity_, cash_;
    SymbolTable<BookPosition> positions_;
    double equity_, equity_peak_;  // as last marked
    std::optional<double> trade_open_equity_, active_return_;
    bool first_update_ = true;
    double trade_pnl_ = 0.0;  // of the open trade so far
    std::optional<TradeClose> pending_trade_close_, active_trade_close_;
};

// The figures that a strategy's chains may read.
Chain<Snapshot, double> equity_of(Joint<Book> book);
Chain<Snapshot, double> equity_peak_of(Joint<Book> book);
Chain<Snapshot, double> drawdown_of(Joint<Book> book);
Chain<Snapshot, double> return_per_bar_of(Joint<Book> book);
Chain<Snapshot, double> trade_pnl_of(Joint<Book> book);
Chain<Snapshot, double> trade_return_of(Joint<Book> book);

}  // namespace torvex
