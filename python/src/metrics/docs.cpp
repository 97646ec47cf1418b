// What `help()` shows of the submodules.
#include "python/src/metrics/metric_classes.h"

namespace torvex::python {

// A const at namespace scope is local to its file unless it was declared extern before, so this
// definition needs the header above to be seen elsewhere. The pieces join into one string, and
// each line needs its own \n. To see the flow formula at work: equity goes from 100 to 160 in a
// period with a deposit of 50, so the return is (160 - 50) / 100 - 1 = 0.10, where the bare curve
// would show 0.60.
const char* const kMetricsDoc =
    "Standalone performance metrics, one function per metric.\n"
    "\n"
    "Every function assumes a closed system: the equity curve moves by profit and loss alone. A withdrawal\n"
    "looks exactly like a trading loss and a deposit like a gain, so an unrecorded flow silently corrupts\n"
    "total_return, cagr, sharpe, sortino and max_drawdown alike. Tracking flows is portfolio accounting, which\n"
    "this module does not do. Where an account takes external flows, make its curve flow-neutral first. The\n"
    "standard treatment is the chain-linked time-weighted return r_i = (E_i - F_i) / E_{i-1} - 1 for a flow\n"
    "F_i that lands in period i.\n"
    "\n"
    "A series may be a list, a numpy array or a pandas series. Returns, rates and shares are fractions, so that 0.05\n"
    "is 5 %; a risk-free rate is that of a year. Standard deviations divide by n - 1, all other means by n.\n"
    "What is undefined is None and not NaN; each function's help says when that is so.\n"
    "The profit of a trade leaves out its commissions, which the equity curve holds.\n"
    "\n"
    "`torvex.evaluate_report` judges a whole run by most of them, in a dict of sections: \"run\", \"returns\",\n"
    "\"risk_adjusted\", \"drawdown\" and \"trades\". Numbers whose names end in `_pct` are in percent there, and those\n"
    "that are undefined are left out: `get()` gives None for them. `bars_per_year` is 252 for the daily bars of a stock,\n"
    "365 for those of a coin, and 24 * 365 for its hourly ones. `risk_free_rate` is what a year earns without any risk.\n"
    "`seconds_per_bar`, where it is given, adds how long trades were held in seconds.";

// In the example `rows` is a list of 1000 lists, so indexing a numpy array of n returns with it
// gives a table of 1000 rows and n columns, one path a row.
const char* const kResamplingDoc =
    "The random orders of bars that the Monte Carlo pass of a run draws, to rebuild its paths with:\n\n"
    "    rows = resample_index_matrix(len(returns), 1000, seed=7)\n"
    "    paths = numpy.asarray(returns)[rows]";

}  // namespace torvex::python
