// A strategy's own account of its trading, kept beside the wallet: what its fills have cost, what it holds is
// worth, and what each trade made. A trade begins on the bar that opens the first position, and ends on the one that turns
// a position round, or leaves nothing of what was held before.
//
// What it has earned is a series like any other: its bars are those that count for the strategy's rules, however often
// prices come. Who reads it has bars of his own, and is told of all that has come since he last did.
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

// What has come in until a bar, of returns or of trades.
struct Takings {
    std::uint64_t count = 0;
    double sum = 0.0;

    void add(double amount) { ++count, sum += amount; }

    static constexpr const char* name = "struct Takings";
    static constexpr auto fields() {
        return std::tuple{state("count", &Takings::count), state("sum", &Takings::sum)};
    }
};

struct BookPosition {
    double units = 0.0;                   // signed
    std::optional<double> prev_close{};   // the latest
    std::optional<double> entry_price{};  // what the units cost on average
    std::optional<double> most{};         // units that were held: see after_fill
    std::optional<double> before{};       // fills have come since the last bar

    static constexpr const char* name = "struct LegState";
    static constexpr auto fields() {
        return std::tuple{state("units", &BookPosition::units), state("prev_close", &BookPosition::prev_close),
                          state("entry_price", &BookPosition::entry_price), added("most", &BookPosition::most),
                          added("before", &BookPosition::before)};
    }
};

class Book {
public:
    bool is_read = true;  // by anybody: else it stands still

    explicit Book(double initial_equity = 1.0);

    double equity() const { return equity_; }
    double equity_peak() const { return equity_peak_; }
    MaybeReal drawdown() const;  // from the peak, as a negative share of it

    // Of the last bar: its return, and the trade that closed before it.
    MaybeReal last_return() const { return last_return_; }
    const std::optional<TradeClose>& trade_close() const { return trade_close_; }

    // Of all bars so far, for who has missed some.
    struct Record {
        std::uint64_t bars = 0;
        Takings returns{}, trade_pnls{}, trade_returns{};

        static constexpr const char* name = "struct BookRecord";
        static constexpr auto fields() {
            return std::tuple{state("bars", &Record::bars), state("returns", &Record::returns),
                              state("trade_pnls", &Record::trade_pnls),
                              state("trade_returns", &Record::trade_returns)};
        }
    };
    const Record& record() const { return record_; }

    // Fills come before the bar that they belong to. Prices that come between two bars of the strategy's rules are none of
    // its bars. One of theirs without any price for the strategy leaves the equity, and has no return, unless it has some that
    // shorter bars have told before (`is_told`).
    void apply(const Fill& fill);
    void update(std::span<const SymbolBar> prices, bool is_bar = true, bool is_told = false);
    void update(const Symbol& symbol, const Candle& price, bool is_bar = true);
    // Several of its bars, on which a symbol has a close each and nothing else moves.
    void pass(const Symbol& symbol, std::span<const Candle> bars);

    // The equity on a bar as somebody else reckons it, for a book that is given no fills.
    void mark_equity(double equity);

    // Capital was added or taken away, which is neither profit nor loss: what it is compared with moves in proportion.
    void set_capital(double equity);

    std::vector<Units> owned_positions() const;  // in the order of the symbols' texts

    void clear();

    static constexpr std::string_view place = "book: ";
    static constexpr const char* name = "struct BookState";
    static constexpr auto fields() {
        return std::tuple{state("initial_equity", &Book::initial_equity_),
                          state("cash", &Book::cash_),
                          state("legs", &Book::positions_),
                          state("equity", &Book::equity_),
                          state("equity_peak", &Book::equity_peak_),
                          state("trade_open_equity", &Book::trade_open_equity_),
                          state("active_return", &Book::last_return_),
                          state("first_update", &Book::first_update_),
                          state("trade_pnl_accum", &Book::trade_pnl_),
                          state("pending_trade_close", &Book::pending_trade_close_),
                          state("active_trade_close", &Book::trade_close_),
                          defaulted("record", &Book::record_),
                          added("worth", &Book::worth_),
                          added("has_fills", &Book::has_fills_)};
    }

private:
    void judge_trade();
    void end_trade();
    void reckon(bool is_bar);

    double initial_equity_, cash_;
    SymbolTable<BookPosition> positions_;
    double equity_, equity_peak_;  // on the last bar
    std::optional<double> worth_;  // now, where prices have come since
    std::optional<double> trade_open_equity_;
    MaybeReal last_return_;
    bool first_update_ = true;
    double trade_pnl_ = 0.0;           // of the open trade so far
    std::optional<bool> has_fills_{};  // since the last bar
    std::optional<TradeClose> pending_trade_close_, trade_close_;
    Record record_;
};

// The figures that a strategy's chains may read.
Chain<Snapshot, double> equity_of(Joint<Book> book);
Chain<Snapshot, double> equity_peak_of(Joint<Book> book);
Chain<Snapshot, double> drawdown_of(Joint<Book> book);
Chain<Snapshot, double> return_per_bar_of(Joint<Book> book);
Chain<Snapshot, double> trade_pnl_of(Joint<Book> book);
Chain<Snapshot, double> trade_return_of(Joint<Book> book);

}  // namespace torvex
