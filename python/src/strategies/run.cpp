#include "python/src/strategies/run.h"

#include "evaluation/newest_bar.h"
#include "evaluation/run_watch.h"
#include "python/src/report/report_classes.h"
#include "python/src/wallet/wallet_methods.h"

namespace torvex::python {

const std::string what_a_run_leaves =
    "\n\nWhat the wallet holds already is left alone, and the run trades with the rest of its equity. What the\n"
    "strategy holds at the end stays open. So another run wants a new wallet, or its `reset()`: a wallet that is used again\n"
    "begins with what the last run has left. An entry, an exit or a stop of the strategy removes the stop and the\n"
    "take-profit that you have set on its symbol, and an order that has met no bar yet.\n\n"
    "On a real account each run buys beside what the ones before have bought, and never sells that. `run_resumable` goes on\n"
    "with it.";

LentWallet::LentWallet(PyObject* wallet) {
    AllAccounts::each([&]<class W>(std::type_identity<W>) {
        if (is_instance<W>(wallet)) account_ = &*use_.emplace<Exclusive<W>>(wallet);
    });
    if (!account_) {
        raise_with_notes(PyExc_TypeError,
                         "wallet must be a PaperWallet, an OkxWallet, a CoinbaseWallet, or a KrakenWallet",
                         {"`PaperWallet(10_000.0)` is an account with this much money"});
    }
}

void LentWallet::read() const {
    if (paper()) return;
    const auto read = unlocked([&] { return static_cast<LiveWallet*>(account_)->refresh_account(); });
    if (read) return;
    raise_signals();
    raise(error_class(ErrorClass::WalletError), read.error().text);
}

PaperWallet* LentWallet::paper() const {
    return std::holds_alternative<Exclusive<PaperWallet>>(use_) ? static_cast<PaperWallet*>(account_) : nullptr;
}

void LentWallet::check_trading(std::size_t bars, const Snapshot* last,
                               std::optional<std::int64_t> before) const {
    if (paper() || bars == 0) return;  // without bars it only carries out what a program may order as it ends
    raise_postponed();
    if (bars > 1) value_or_raise(refuse_old_bars());
    const Atom* timed = last ? last->timed_atom() : nullptr;
    if (!timed || !timed->time || timed->time->milliseconds <= 0) return;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const NewestBar bar{timed->time->milliseconds,
                        std::chrono::duration_cast<std::chrono::milliseconds>(now).count(), before};
    value_or_raise(bar.check());
    warn_each(bar.doubts());
}

namespace {

// Whether an account that has traded stands at the last closes of these bars, as it does where a cell of a notebook runs
// twice. A single bar may well close like the one before.
bool ends_where_it_stands(const PaperWallet& wallet, const Market& market, const Closes* of_frame) {
    if (wallet.orders().empty()) return false;
    if (of_frame) {
        return of_frame->lowest < of_frame->highest &&
               wallet.price(market.series().front().symbol) == of_frame->last;
    }
    if (market.bars().size() < 2) return false;
    bool stands = false;
    for (const Snapshot::Entry& last : market.bars().back().entries()) {
        if (!last.symbol || !last.atom.candle) continue;
        stands = wallet.price(*last.symbol) == last.atom.candle->close;
        if (!stands) break;
    }
    return stands;
}

}  // namespace

RunAccount::RunAccount(PyObject* wallet, const Market& market, std::size_t bars, const Snapshot* last)
    : wallet_(wallet) {
    wallet_.check_trading(bars, last);
    wallet_.read();
    Wallet& account = *wallet_;
    const double whole = account.equity();
    positions_ = account.positions();
    for (const Market::Series& series : market.series()) {
        const Units held = account.position(series.symbol);
        const bool is_listed = std::ranges::count(positions_, held.symbol, &Units::symbol) > 0;
        if (!is_flat(held.units) && !is_listed) positions_.push_back(held);
    }
    account.begin_run({});
    if (positions_.empty() || account.equity() >= whole / 1000.0) return;
    std::vector<std::string> held;
    for (const auto& [symbol, units] : positions_) held.push_back(fill("{} {}", units, symbol.str()));
    held_ =
        fill("the account still holds {}, which a run leaves alone: it wants a new wallet, or its `reset()`",
             joined(held, ", "));
}

void RunAccount::warn_of_rest(const Market& market, const Closes* of_frame) const {
    const double equity = (*wallet_).equity();
    if (!held_.empty() && equity > 0.0) return warn(fill("the run begins with {} only: {}", equity, held_));
    const PaperWallet* paper = wallet_.paper();
    if (!paper || !ends_where_it_stands(*paper, market, of_frame)) return;
    warn(fill(
        "the account has traded over these bars before, and goes on with the {} that it has now: each run wants a new "
        "wallet, or its `reset()`",
        equity));
}

RunReport RunAccount::explaining(const Market& market,
                                 const std::function<RunReport(const DriveOptions& options)>& drive,
                                 const Closes* of_frame) const {
    warn_of_rest(market, of_frame);
    RunWatch watch;
    DriveOptions options;
    options.on_start = [&](const Strategy& strategy) {
        const BegunRun run{strategy, market, *wallet_, wallet_.paper(), of_frame};
        const Doubts doubts = watch.begin(run);
        const LockHeld lock;
        value_or_raise(check_sizes(run));
        warn_each(doubts);
        if (wallet_.paper()) return;
        warn_each(doubts_about_holdings(strategy, positions_));
    };
    options.on_end = [&](const Strategy& strategy) { watch.end(strategy); };
    const auto before = wallet_.paper() ? std::optional(*wallet_.paper()) : std::nullopt;
    try {
        RunReport report = drive(options);
        // What a real account has traded has to reach the caller, also where he has warnings raised.
        if (!wallet_.paper()) return report;
        const std::span<const Snapshot> bars = of_frame ? std::span<const Snapshot>() : market.bars();
        const Closes closes = of_frame ? *of_frame : closes_of(bars);
        report.bars_a_year = closes.bars_a_year;
        try {
            warn_each(watch.judge(report, closes, bars));
        } catch (const PythonError&) {
            *wallet_.paper() = *before;  // nobody would have the report of what was traded
            throw;
        }
        return report;
    } catch (const PythonError&) {
        if ((*wallet_).equity() <= 0.0 && !held_.empty()) add_note(held_);
        throw;
    }
}

RefTo<"RunReport"> run(PyObject* wallet, BarSource& bars, const Market& market, const BuildStrategy& build,
                       const Closes* of_frame) {
    const RunAccount account(wallet, market, bars.size());
    const auto drive_new = [&](DriveOptions options) {
        const auto refuse_unknown = [&](const Strategy& strategy) {
            const LockHeld lock;
            value_or_raise(expect_series(strategy, market));
        };
        options.on_start = [refuse_unknown, warn_of_doubts = options.on_start](const Strategy& strategy) {
            refuse_unknown(strategy);
            warn_of_doubts(strategy);
        };
        // The clone shares no lines, position or book with the builder, nor with another run of it.
        const std::unique_ptr<Strategy> strategy = build((*account).equity())->clone();
        strategy->keep_only_what_is_read();
        return interruptibly(bars,
                             [&](BarSource& watched) { return drive(*strategy, watched, *account, options); });
    };
    return new_object(account.explaining(market, drive_new, of_frame));
}

}  // namespace torvex::python
