// The document of a run.
#include "python/src/metrics/metric_classes.h"
#include "python/src/report/report_classes.h"
#include "python/src/toolkit/json.h"
#include "python/src/toolkit/lock.h"

namespace torvex::python {
namespace {

Ref evaluate_report(Arguments& arguments) {
    const auto report = arguments.take<Shared<RunReport>>();
    MetricSettings settings;
    settings.bars_per_year = arguments.take<double>();
    settings.risk_free_rate = arguments.take<double>();
    settings.seconds_per_bar = arguments.take<std::optional<double>>();
    Json document;
    {
        const LockReleased released;
        document = save(metrics_of(*report, settings));
    }
    return to_python(document);
}

}  // namespace

Functions evaluation_functions() {
    return {
        function<"evaluate_report", "report, *, bars_per_year=252.0, risk_free_rate=0.0, seconds_per_bar=None",
                 evaluate_report>("Metrics assume a **closed system** — see the note on `torvex.metrics`.")};
}

}  // namespace torvex::python
