// The document of a run.
#include "evaluation/year_doubts.h"
#include "python/src/metrics/metric_classes.h"
#include "python/src/report/report_classes.h"
#include "python/src/toolkit/json.h"
#include "python/src/toolkit/lock.h"

namespace torvex::python {
namespace {

RefTo<"dict"> evaluate_report(Arguments& arguments) {
    // Kept in a local for the whole call, because the metrics are computed from it while the lock
    // is released.
    const auto report = arguments.take<Shared<RunReport>>();
    MetricSettings settings;
    settings.bars_per_year = arguments.take<double>();
    settings.risk_free_rate = arguments.take<double>();
    settings.seconds_per_bar = arguments.take<std::optional<double>>();
    // Warnings go out while the lock is still held, since they reach into Python, and before the
    // long work, so that a caller who turns warnings into errors does not wait for it.
    warn_each(doubts_about_year(report->equity_curve.size(), report->bars_a_year, settings.bars_per_year));
    warn_each(doubts_about_rate(settings.risk_free_rate));
    // Declared outside the block, since it is filled without the lock and read with it.
    Json document;
    {
        // Other Python threads may run until the closing brace, where the lock is taken again,
        // also when an exception leaves the block. Nothing inside may touch a Python object; the
        // dict is made afterwards.
        const LockReleased released;
        document = save(metrics_of(*report, settings));
    }
    return to_python(document);
}

// The names of all metrics, a list for each section.
std::string listed_metrics() {
    constexpr std::size_t kWidth = 115;
    // `text` holds finished lines, `line` the one being built and `section` the heading it belongs
    // to.
    std::string text, line, section;
    for (const MetricRow& metric : kMetrics) {
        if (metric.key == "run.warmup_bars") continue;  // which no report has
        const std::string name(metric.name());
        // Relies on the metrics of a section standing together in kMetrics; a section that came
        // back later would get a second heading. At the first metric `line` is still empty, so
        // adding it to `text` does no harm.
        if (metric.section() != section) {
            section = metric.section();
            text += line;
            line = "\n- " + section + ": " + name;
            continue;
        }
        line += ',';
        // The size counts the leading newline but not the space to come. A line of 100 with a name
        // of 15 makes 115 and stays, while a name of 16 starts a new line. exchange moves the full
        // line out and leaves "\n ", which with the space below indents by two.
        if (line.size() + name.size() > kWidth) text += std::exchange(line, "\n ");
        line += ' ' + name;
    }
    // The last line has not been moved to `text` yet.
    return text + line;
}

}  // namespace

Functions evaluation_functions() {
    return {function<"evaluate_report",
                     "report, *, bars_per_year=252.0, risk_free_rate=0.0, seconds_per_bar=None",
                     evaluate_report>(
        "Judge a run by some 60 numbers, in a dict of sections.\n\n"
        "Metrics assume a **closed system** — see the note on `torvex.metrics`.\n\n"
        "    found = evaluate_report(report, bars_per_year=365)\n"
        "    found[\"returns\"][\"cagr_pct\"], found[\"risk_adjusted\"][\"sharpe\"], found[\"drawdown\"][\"max_pct\"]\n\n"
        "Say how many of its bars make a year: 252 are the days of a stock, 12 are months, and months that pass for days\n"
        "have a Sharpe ratio 4.6 times too high.\n\n"
        "The dict has a section for each line below but `costs`, which a sweep alone knows. `optimize` calls a metric by\n"
        "its section and its name: \"returns.cagr_pct\".\n" +
        listed_metrics())};
}

}  // namespace torvex::python
