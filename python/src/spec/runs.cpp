// StrategySpec.run and StrategySpec.evaluate.
#include "evaluation/significance.h"
#include "evaluation/year_doubts.h"
#include "metrics/windows.h"
#include "python/src/metrics/metric_classes.h"
#include "python/src/report/report_classes.h"
#include "python/src/spec/documents.h"
#include "python/src/strategies/run.h"
#include "python/src/toolkit/json.h"

namespace torvex::python {
namespace {

RunAccount account_for(PyObject* wallet, const Market& market) {
    const std::span<const Snapshot> bars = market.bars();
    // An empty span has no last element, and back() on it would be undefined, so a market without
    // bars gives a null pointer.
    return RunAccount(wallet, market, bars.size(), bars.empty() ? nullptr : &bars.back());
}

// Runs a document on a Python wallet.
RunReport report_of(const StrategySpec& spec, const Market& market, const RunAccount& account) {
    // Binds references, so neither the document nor its text is copied.
    const auto& [document, written] = spec;
    // Both checks come before run_document, so a document that does not suit the bars raises
    // before it trades.
    value_or_spec_error(check_symbols(document, market), written);
    value_or_spec_error(expect_series("document", document.series(), market.bars()), written);
    return account.explaining(market, [&](const DriveOptions& options) {
        SnapshotSource bars(market.bars());
        // run_document has to read from watched and not from bars, because watched is the source
        // that interruptibly hands out.
        Result<RunReport> report = interruptibly(bars, [&](BarSource& watched) {
            return run_document(document, market, *account, watched, options);
        });
        // raise_spec_error leaves by an exception, so below this line the report holds a value,
        // which is moved out instead of copied.
        if (!report) raise_spec_error(report.error().with_tags_below(), written);
        return std::move(*report);
    });
}

RefTo<"RunReport"> run_spec(const StrategySpec& spec, Arguments& arguments) {
    PyObject* wallet = arguments.take_object();
    const std::vector<Snapshot> snapshots = snapshots_from_sequence(arguments.take_object());
    // snapshots is declared before market and so outlives it. The temporary account in the next
    // line lives until the whole return expression is done.
    const Market market(snapshots);
    return new_object(report_of(spec, market, account_for(wallet, market)));
}

// --- evaluate ---------------------------------------------------------------------------------------------

struct Wanted {
    MetricSettings metrics;
    // Bars per window, or empty where no windows are wanted.
    std::optional<std::uint64_t> window;
    std::optional<MonteCarloConfig> montecarlo;
};

// Refuses whatever it can before the account trades.
Wanted take_wanted(Arguments& arguments, const WrittenText& written) {
    // The order of the calls below is that of the keyword arguments in the signature of evaluate.
    Wanted wanted;
    wanted.metrics.bars_per_year = arguments.take<double>();
    wanted.metrics.risk_free_rate = arguments.take<double>();
    wanted.metrics.seconds_per_bar = arguments.take<std::optional<double>>();
    wanted.window = arguments.take<std::optional<std::uint64_t>>();
    wanted.montecarlo = arguments.take<std::optional<MonteCarloConfig>>();
    // An empty optional is not equal to 0, so None passes and a given 0 is refused.
    if (wanted.window == 0) raise(PyExc_ValueError, "`windowed` must be positive");
    if (wanted.montecarlo) value_or_spec_error(wanted.montecarlo->check(), written);
    return wanted;
}

// What a run was worth. Its windows stay numbers until Python gets them, for there is one for nearly every bar.
struct Evaluation {
    Json::Object document;
    std::map<std::string, std::vector<WindowMetrics>> windows{};  // by their key in the document
};

Ref dict_of(Evaluation found) {
    // Each key has a place among the others.
    for (const auto& [key, windows] : found.windows) found.document.emplace(key, nullptr);
    // The move takes the document, and leaves found.windows for the loop below.
    const Ref dict = to_python(Json(std::move(found.document)));
    for (const auto& [key, windows] : found.windows) {
        // The windows are converted one at a time, so the JSON of one can go before the next is
        // made.
        const Ref documents = list_of(windows.size(), [&](std::size_t i) {
            checked(PyErr_CheckSignals());
            return to_python(save(windows[i]));
        });
        // The key is there already with a null. Setting it again changes the value and keeps its
        // position.
        checked(PyDict_SetItem(dict.get(), to_python(key).get(), documents.get()));
    }
    return dict;
}

// Trades once on the wallet, measures the report in C++ values, and makes the dict at the end. The
// wallet and the sequence are taken first, as the signature wants it, but the sequence is read
// after take_wanted, so a bad setting raises before the bars are converted.
RefTo<"dict"> evaluate(const StrategySpec& spec, Arguments& arguments) {
    PyObject* wallet = arguments.take_object();
    PyObject* sequence = arguments.take_object();
    const Wanted wanted = take_wanted(arguments, spec.written);
    const std::vector<Snapshot> snapshots = snapshots_from_sequence(sequence);
    warn_each(doubts_about_year(snapshots, wanted.metrics.bars_per_year));
    warn_each(doubts_about_rate(wanted.metrics.risk_free_rate));
    const Market market(snapshots);
    // The account has a name here, unlike in run_spec, because the Monte Carlo part asks it for
    // its wallet after the run.
    const RunAccount account = account_for(wallet, market);
    const RunReport report = report_of(spec, market, account);

    SweepInterrupt interrupt;
    // The work returns C++ values, and dict_of makes the dict once run_watched is done. The stop
    // flag belongs to interrupt, which is declared outside and outlives the work; the significance
    // test and both window calculations receive it.
    Evaluation found = run_watched(interrupt, [&] {
        const std::atomic<bool>& stop = interrupt.stop();
        // The temporary Json lives until the end of this statement, long enough for its object to
        // be copied.
        Evaluation evaluation{*save(metrics_of(report, wanted.metrics)).object()};
        if (wanted.montecarlo) {
            // Where paper() gives null, the default PaperSettings are used.
            const PaperWallet* paper = account.wallet().paper();
            const PaperSettings settings = paper ? paper->settings() : PaperSettings();
            evaluation.document.emplace(
                "montecarlo", save(significance_of(report, spec.document, market, settings, wanted.metrics,
                                                   *wanted.montecarlo, stop)));
        }
        // The window is at least 1 here, since take_wanted has refused 0. The two keys get their
        // places in the document later, in dict_of.
        if (wanted.window) {
            evaluation.windows["windowed"] = windowed_metrics(report, *wanted.window, wanted.metrics, stop);
            evaluation.windows["rolling"] = rolling_metrics(report, *wanted.window, wanted.metrics, stop);
        }
        return evaluation;
    });
    return dict_of(std::move(found));
}

}  // namespace

Functions run_methods() {
    return {
        method<"run", "wallet, snapshots", run_spec>(
            "Trade over bars, and return the `RunReport`.\n\n"
            "`snapshots` is any iterable of `Snapshot` objects, or of dicts from symbols to candles or atoms.\n"
            "Only atoms have times, for rules that read the calendar. `help(Snapshot)` makes such bars of a frame." +
            what_a_run_leaves),
        method<
            "evaluate",
            "wallet, snapshots, *, bars_per_year=252.0, risk_free_rate=0.0, seconds_per_bar=None, windowed=None, "
            "montecarlo=None",
            evaluate>(
            "Trade over bars as `run` does, and return what that was worth: a dict with the sections \"run\",\n"
            "\"returns\", \"risk_adjusted\", \"drawdown\" and \"trades\", as `evaluate_report` gives it.\n\n"
            "`risk_free_rate` is a year's, as a fraction. With `seconds_per_bar` trades are also timed in seconds.\n"
            "`windowed=50` adds the same for every 50 bars: \"windowed\" for one window after the other, and\n"
            "\"rolling\" for each bar that a window can start at.\n\n"
            "`montecarlo=MonteCarloConfig()` adds \"montecarlo\", which tells whether the result is more than\n"
            "chance. The strategy then also trades on markets whose bars come in another order, on accounts with the\n"
            "settings of `wallet` but free of costs: that makes the test stricter. It takes as long as all those runs,\n"
            "and `wallet` has traded before it begins, also where Ctrl-C ends it.\n\n"
            "Blocks of about ten bars stay together there, and a rule earns within them as before. So for the p-value\n"
            "nearly any rule does better with `MonteCarloConfig(scheme=\"iid\")`, and one that reads a column needs it.\n"
            "It is careful with rules that only buy: only very good timing stands out where prices rise anyway.")};
}

}  // namespace torvex::python
