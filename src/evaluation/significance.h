// Whether a document's run was more than chance: the metrics of its own bars in other orders, and of the document on a
// market whose bars came in another order.
#pragma once

#include "evaluation/run_document.h"
#include "montecarlo/montecarlo.h"

namespace torvex {

// `report` is that of the document on this market, and `config` has passed its check. The reruns trade for free on
// accounts with these settings.
MonteCarlo significance_of(const RunReport& report, const StrategyDocument& document, const Market& market,
                           const PaperSettings& account, const MetricSettings& settings,
                           const MonteCarloConfig& config, const std::atomic<bool>& stop);

}  // namespace torvex
