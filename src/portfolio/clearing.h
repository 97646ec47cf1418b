// Where the children of a portfolio meet. Each trades on a ledger of its own. What they ask for on one bar
// becomes one order for each symbol, and what the account makes of it is shared out among the ledgers, which
// together always hold what the account does. Say one child wants 3 units more, another 1 more and a third 2 less: the
// account is asked to buy 2. Once it has, each gets what he wanted at the price of that fill, and the two buyers pay its
// commission.
//
// The last ledger is nobody's. It holds what no child does, such as what a process has bought that died before it was saved.
// Nobody asks to be out of that on each bar, and trades, pays and is saved like any child.
//
// On each bar the answers of the account come first (on_fill, on_reject), then the bar itself (update). Then
// the children ask (ask, protect), and their orders and triggers go out (submit_orders, submit_triggers).
//
// The words of this room:
//   row       the number of a ledger, and of its owner
//   request   what an owner asks for on a bar: a side and a size
//   move      the signed units that he trades for it
//   flow      the moves of all in one symbol; the account's order is for their sum
//   crossed   a flow whose moves cancel out: they trade it with each other at the next open, free of commission
//   share     what an owner gets of a fill, as a move
//   holding   what an owner holds of a symbol
//   triggers  the prices at which he wants to be out of it
//   resting   holdings for which orders of the account wait at these prices
//   due       the money that a rebalance has left a child to be given, or to give
#pragma once

#include "portfolio/flow.h"
#include "portfolio/rebalancing.h"
#include "wallet/opening.h"
#include "wallet/wallet.h"

namespace torvex {

// The last prices, or those at the open of a bar.
struct Prices {
    const Marks& last;
    const Snapshot* opening = nullptr;

    double operator()(const Symbol& symbol) const {
        const Candle* bar = opening ? opening->bar_of(symbol) : nullptr;
        const double open = bar ? torvex::opening(*bar) : std::nan("");
        return is_price(open) ? open : last(symbol);
    }
};

// A fill or a refusal, for one child.
struct FillShare {
    std::uint64_t row;
    Fill fill;
};
struct ChildRejection {
    std::uint64_t row;
    Rejection rejection;
};

struct Clearing {
    std::vector<Ledger> ledgers;  // one for each child, and nobody's, as the next two
    std::vector<SymbolTable<ExitLevels>> triggers;
    std::vector<SymbolTable<Request>> requests;  // of this bar
    SymbolTable<double> told_to_hold;            // by a closeout, though no child does: nobody keeps it
    Marks marks;
    OrderId next_id;
    SymbolTable<Flow> waiting;               // for an answer of the account
    SymbolTable<Flow> crossed;               // for the symbol's next open
    std::vector<GuardedHolding> resting;     // with the orders that wait
    std::vector<ChildRejection> rejections;  // to be handed over
    std::vector<double> dues;                // one for each child, as the next two
    std::vector<double> least_cash;          // that it keeps as it gives
    std::vector<double> moved;               // to it since a report has told of it

    bool is_closing = false;  // whether the end of a run asks for what fills now, and not its children
    std::vector<double> opening_cash;
    SymbolBars symbol_bars;               // kept from bar to bar
    std::vector<Symbol> to_guard;         // likewise
    std::vector<Flow> cut_exits;          // of this bar's orders, which have filled in part
    std::vector<GuardedHolding> guarded;  // holdings that a paper account was given on this bar
    SymbolTable<OwnersTarget> targets;    // likewise

    explicit Clearing(std::vector<double> opening_cash);

    // --- who has what: clearing.cpp ---
    std::size_t nobody() const { return ledgers.size() - 1; }
    std::span<Ledger> children() { return std::span(ledgers).first(nobody()); }
    std::span<const Ledger> children() const { return std::span(ledgers).first(nobody()); }
    bool has_siblings() const { return nobody() > 1; }

    // Of the account, as far as its fills and its charges tell.
    double equity(const Prices& prices) const;
    double position(const Symbol& symbol) const;

    // What an owner holds once he has traded with the others. They do so at the next open, and so before
    // anything that fills within the bar, although the price is known only when the bar is taken in.
    double position(std::size_t row, const Symbol& symbol) const;
    Moves holdings(const Symbol& symbol) const;  // of each child, like that

    // What the children have asked for of a symbol, and can still take back.
    const Flow* standing(const Symbol& symbol) const;

    // Whether bars only move prices until a child asks for something: nothing waits or is guarded. What the children hold
    // against each other may cost them something, of which the account knows nothing.
    bool is_at_rest() const;

    // --- what is asked for on a bar: requests.cpp ---
    Submission ask(std::size_t row, const Symbol& symbol, Side side, Size size);
    Submission reject(std::size_t row, OrderId id, const Symbol& symbol, WalletError error);
    void ask_for_nobody();
    void refuse_requests();  // where the account only watches

    // Makes a position smaller, unless the child asks for less of it anyway.
    void scale_down(std::size_t row, const Units& most);

    // The requests of an owner as positions that his ledger can carry.
    void settle_requests(std::size_t row, Wallet& account, const Prices& prices);

    // --- what the account is asked for: orders.cpp ---
    void ask_for_what_waits(Wallet& account);  // at a venue, before the children say more
    void submit_orders(Wallet& account);
    // What the orders that wait for a bar come to at its open. A share is of what each child owns then, as it would be if the
    // child were alone. Before that the children may take something back. A real account has sent them at once.
    void settle_at_open(const Snapshot& bar, Wallet& account, const std::function<void()>& open_children);

    // --- what it guards: triggers.cpp ---
    Submission protect(std::size_t row, const Symbol& symbol, OrderKind kind, double price);
    void submit_triggers(Wallet& account);
    std::span<GuardedHolding> guard();  // what each child holds in the middle of a bar

    // --- what comes back: fills.cpp, charges.cpp ---
    std::vector<FillShare> on_fill(const Fill& fill);
    bool on_reject(const Rejection& rejection);  // whether it was for a child
    std::vector<FillShare> give(const Moves& shares, const Fill& fill);
    void on_charges(const HoldingCharges& charges);
    // Takes the prices of a bar, and gives what the children trade with each other at its open.
    std::vector<FillShare> update(const Snapshot& bar);

    // --- what they trade with each other: crossings.cpp ---
    std::vector<FillShare> trade_crossed(const Snapshot& bar);
    void turn_down(const Flow& flow, WalletError error);
    // Ends what the children hold against each other where the account holds nothing, at the last prices.
    std::vector<FillShare> close_out();

    // --- as a part of the portfolio: saved_clearing.cpp ---
    void clear() { *this = Clearing(opening_cash); }
    Json save() const;
    Status load(const Json& saved);  // a refused state changes nothing
    static constexpr auto saved_fields() {
        return std::tuple{
            state("ledgers", &Clearing::ledgers),     state("marks", &Clearing::marks),
            state("next_pf_id", &Clearing::next_id),  state("pending", &Clearing::waiting),
            state("protective", &Clearing::triggers), state("resting", &Clearing::resting),
            state("crossed", &Clearing::crossed),     state("told_to_hold", &Clearing::told_to_hold),
            state("dues", &Clearing::dues),           state("least_cash", &Clearing::least_cash),
            state("moved", &Clearing::moved)};
    }
};

}  // namespace torvex
