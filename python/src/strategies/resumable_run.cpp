#include "python/src/strategies/resumable_run.h"

#include "evaluation/newest_bar.h"
#include "python/src/strategies/run.h"
#include "python/src/wallet/wallet_methods.h"

namespace torvex::python {

using Targets = std::map<Symbol, double>;
template <>
struct From<Targets> {
    static Targets convert(PyObject* object) {
        Targets targets;
        const auto entries = From<Entries>::convert(object);
        while (const Ref entry = next_item(entries.iterator)) {
            const auto symbol = From<Symbol>::convert(PyTuple_GetItem(entry.get(), 0));
            targets.emplace(symbol, From<double>::convert(PyTuple_GetItem(entry.get(), 1)));
        }
        return targets;
    }
};

namespace {

Closeout take_closeout(Arguments& arguments) {
    Closeout closeout;
    closeout.flattens = arguments.take<bool>();
    closeout.targets = arguments.take<std::optional<Targets>>().value_or(Targets());
    closeout.rebalances = arguments.take<bool>();
    return closeout;
}

void check(const Closeout& closeout) {
    if (closeout.flattens && closeout.rebalances) {
        raise(PyExc_ValueError,
              "flatten=True and rebalance=True contradict each other — a forced rebalance resizes the book the "
              "flatten would then close. Pass one or the other.");
    }
    if (closeout.flattens && !closeout.targets.empty()) {
        raise(
            PyExc_ValueError,
            "flatten=True and hold=... are the same instruction — flatten is hold at 0.0 for every open position. "
            "Pass one or the other.");
    }
    for (const auto& [symbol, units] : closeout.targets) {
        if (std::isfinite(units)) continue;
        raise(PyExc_ValueError, fill("hold: `{}` can't be held at {} units", symbol.str(), units));
    }
}

// What a part of a run gives, and what a paper account has become by it.
struct Driven {
    ResumableRun::Part part;
    std::optional<PaperWallet> account{};
};

Driven drive(const Resumable& strategy, const LentWallet& wallet, std::span<const Snapshot> snapshots,
             const RunState* resumed, DriveOptions options) {
    const auto& [blueprint, written] = strategy;
    if (resumed) warn_each(doubts_about_seen(snapshots, resumed->last_bar));
    const Market market(snapshots);
    auto run = value_or_spec_error(ResumableRun::create(blueprint, market, resumed), written);
    options.on_start = [&](const Strategy& begun) {
        const LockHeld lock;
        const BegunRun now{begun, market, *wallet, wallet.paper()};
        value_or_raise(check_sizes(now));
        warn_each(doubts_about(now));
    };
    SnapshotSource bars(snapshots);
    if (const PaperWallet* paper = wallet.paper()) {
        PaperWallet account = *paper;
        auto part = interruptibly(
            bars, [&](BarSource& watched) { return std::move(run).drive(account, watched, options); });
        return {value_or_spec_error(std::move(part), written), std::move(account)};
    }
    if (options.trades) {
        wallet.check_trading(snapshots.size(), snapshots.empty() ? nullptr : &snapshots.back(),
                             resumed ? resumed->last_bar : std::nullopt);
    }
    wallet.read();
    return {
        value_or_spec_error(unlocked([&] { return std::move(run).drive(*wallet, bars, options); }), written)};
}

// Gives what answer(part) makes of the next part of a run. One on paper trades on a copy of the account, so that whatever
// fails or is interrupted leaves the wallet as it was. What a real account has traded stays traded, and its state must reach
// the caller: Ctrl-C ends only the next run.
Ref run_part(const Resumable& strategy, PyObject* wallet, std::vector<Snapshot> snapshots,
             std::optional<RunState> resumed, const DriveOptions& options, auto answer) {
    const LentWallet lent(wallet);
    Driven driven = drive(strategy, lent, snapshots, resumed ? &*resumed : nullptr, options);
    const Ref given = answer(std::move(driven.part));
    // Of a signal that comes after the last look for one Python tells in place of the answer. So all that takes long is over.
    snapshots = std::vector<Snapshot>();  // with its memory
    resumed.reset();
    if (!driven.account) return postpone_signals(), given;
    raise_signals();
    *lent.paper() = std::move(*driven.account);
    return given;
}

}  // namespace

ReportAndState run_resumable(const Resumable& strategy, Arguments& arguments) {
    PyObject* wallet = arguments.take_object();
    PyObject* sequence = arguments.take_object();
    auto resumed = arguments.take<std::optional<RunState>>();
    const Closeout closeout = take_closeout(arguments);
    std::vector<Snapshot> snapshots = snapshots_from_sequence(sequence);
    check(closeout);
    return run_part(strategy, wallet, std::move(snapshots), std::move(resumed), {.closeout = closeout},
                    [](ResumableRun::Part part) {
                        return tuple_of(new_object(std::move(part.report)), new_object(std::move(part.state)));
                    });
}

State warm_up(const Resumable& strategy, Arguments& arguments) {
    PyObject* wallet = arguments.take_object();
    PyObject* sequence = arguments.take_object();
    auto resumed = arguments.take<std::optional<RunState>>();
    return run_part(strategy, wallet, snapshots_from_sequence(sequence), std::move(resumed), {.trades = false},
                    [](ResumableRun::Part part) { return new_object(std::move(part.state)); });
}

namespace {

constexpr std::string_view kWhatIsRestored =
    "\n\n`resume` puts the saved account into `wallet`: what was deposited or traded on it since is gone. Its settings\n"
    "and costs are not saved, so a new wallet needs them set anew. A call that fails or is interrupted leaves `wallet`\n"
    "as it was.\n\n"
    "A real account goes on from its venue: the state says which orders it tracks, and what was ordered since is found\n"
    "there. So keep the state after each call, and before the first one that trades, in a new file that then takes the\n"
    "place of the old one: then there always is a whole one. What a part buys has its stop at the venue from the next\n"
    "part on. Such a call takes some seconds, and Ctrl-C does not end it: the next one raises it, before it trades.\n\n"
    "Never let two processes go on from one state at the same time: both would trade.";

}  // namespace

const std::string run_resumable_prose =
    "Trade over the next bars of a run, and return the `RunReport` of these and the `RunState` to go on from:\n\n"
    "    report, state = strategy.run_resumable(wallet, today, resume=state)\n\n"
    "All parts together trade as one run over all bars would. Bars are dicts from symbols to atoms or candles, also for a\n"
    "strategy of one symbol. Pass each once, when it is finished: `state.last_bar` tells the time of the last.\n\n"
    "An instruction ends the part at its last close. `flatten=True` closes what the run holds.\n"
    "`hold={\"BTC\": 0.5}` brings positions to as many units, negative for a short; 0 closes one.\n"
    "`rebalance=True` has the strategy resize what it holds, but for what `hold` names; the orders fill on the\n"
    "next bar. `snapshots` may be empty, to give an instruction between two bars: then all of it fills at once." +
    std::string(kWhatIsRestored);

const std::string warm_up_prose =
    "Take in bars that passed while a run was stopped, and return the `RunState` to go on from.\n\n"
    "The strategy sees them but submits nothing: nobody could have traded at their prices. Orders that wait on\n"
    "the account may still fill." +
    std::string(kWhatIsRestored);

}  // namespace torvex::python
